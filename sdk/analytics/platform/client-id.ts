import { md5 } from 'js-md5';

/** Tells this browser from all others; it is made once and then stored. */
export function newClientId(): string {
  const { platform, appName, userAgent } = navigator;
  const { availWidth, availHeight } = screen;
  return md5([platform, appName, userAgent, availWidth, availHeight, Date.now(), Math.random()].join('-'));
}
