import { md5 } from 'js-md5';

/** Makes a random id for this browser. The caller stores it, so that the browser keeps the same one. */
export function createClientId(): string {
  const { platform, appName, userAgent } = navigator;
  const { availWidth, availHeight } = screen;
  return md5([platform, appName, userAgent, availWidth, availHeight, Date.now(), Math.random()].join('-'));
}
