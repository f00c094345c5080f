import { hostOf, type PictureHosts } from '../kit/picture-host';

interface AllPictureHosts extends PictureHosts {
  questions: string;
}

const isWhole = (value: string) => /^https?:\/\/.*\.(jpe?g|png|gif|bmp)$/i.test(value);

/** The address of a picture of which only the id is known. */
export function qelImgSrc(
  value: string,
  hosts: AllPictureHosts,
  prefix?: string,
  isAlternate?: boolean,
): string {
  if (!value || isWhole(value)) return value;
  return (
    placeOf(value, hosts, prefix, isAlternate) + value + (/jpg|jpeg|png|gif|bmp/.test(value) ? '' : '.jpg')
  );
}

function placeOf(value: string, hosts: AllPictureHosts, prefix?: string, isAlternate?: boolean): string {
  const host = hostOf(value, hosts);
  if (host) return host;
  return prefix || `${hosts.questions}qasite/${isAlternate === true ? 'pic' : 'abpic'}/item/`;
}
