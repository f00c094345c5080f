/** Pictures of the service, of which messages and questions only name the id. */
import { hostOf, IMAGE_HOST } from '../../sdk/front-utils/picture-host';
import avatar from '../kit/pictures/avatar.svg';

export const AVATAR_DEFAULT = avatar;

const isAddress = (value: string) =>
  /^(https?:\/\/|data:)/.test(value) || /\.(jpg|jpeg|png|gif|bmp)$/i.test(value);

export function qel_image_src(value?: string): string {
  if (!value) return '';
  if (isAddress(value)) return value;
  return `${hostOf(value) ?? IMAGE_HOST}${value}.jpg`;
}
