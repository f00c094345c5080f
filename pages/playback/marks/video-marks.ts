/** Moments of a lesson that a student has marked, as the service keeps them. */
import { twoDigits } from '../../kit/two-digits';
import { beacon } from '../beacon';
import { getUrlParam } from '../page-query';

/** What takes the picture of a moment: the player, or the page itself. */
export interface MarkSource {
  /** Stores the second that is played. */
  getUtcTime?(lessonStart: number): void;
  getImgDir?(): unknown;
  /** Saves the picture that the player shows. */
  snipping?(path: string): void;
  captureElement?(selector: string): Promise<void>;
}

export interface MarkPicture {
  url?: string;
}
export interface VideoMark {
  /** Seconds. */
  signtime: number;
  titletype: number;
  pictures?: MarkPicture;
}

export const TAG_TYPE = ['无标签', '很重要', '我没懂'] as const;

/** "01:00", from an hour on "01:00:00". */
export const formatMarkTime = (second: number): string =>
  [...(second < 3600 ? [] : [second / 3600]), (second / 60) % 60, second % 60].map(twoDigits).join(':');

export const reportMarkEvent = (name: string, fields = {}): void =>
  beacon({ name, type: 'click', lessonId: getUrlParam('lessonId'), ...fields });
