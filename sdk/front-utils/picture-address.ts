import { hostOf, QUESTION_IMAGE_HOST } from './picture-host';

const isPictureUrl = (value: string) => /^https?:\/\/.*\.(jpe?g|png|gif|bmp)$/i.test(value);

/** The address of a picture of which only the id is known. `prefix` is for ids that don't begin with a host's name. */
export function qelImgSrc(value?: string | null, prefix?: string, isAlternate?: boolean): string {
  if (!value) return '';
  if (isPictureUrl(value)) return value;
  const folder = isAlternate === true ? 'pic' : 'abpic';
  const baseUrl = hostOf(value) || prefix || `${QUESTION_IMAGE_HOST}${folder}/item/`;
  return baseUrl + value + (/jpg|jpeg|png|gif|bmp/.test(value) ? '' : '.jpg');
}
