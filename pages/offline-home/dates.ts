/** Days and lengths as the lists write them: 03月05日 星期三, 6分钟. */
import { twoDigits } from '../kit/two-digits';

export function formatDay(seconds: number): string {
  const day = new Date(seconds * 1000);
  return `${twoDigits(day.getMonth() + 1)}月${twoDigits(day.getDate())}日`;
}

export const formatDate = (seconds: number): string =>
  `${formatDay(seconds)} 星期${'日一二三四五六'[new Date(seconds * 1000).getDay()]}`;

/** Whole minutes; a minute that has begun counts. */
export const getVideoTime = (seconds: number): number => Math.ceil(seconds / 60);
