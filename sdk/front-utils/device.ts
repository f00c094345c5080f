/** Tells the kind of device by what the browser says of itself. */
import { userAgent } from '../native/page';

export interface Browser {
  userAgent: string;
  platform: string;
  hasTouch: boolean;
  hasChrome: boolean;
}

export function deviceOf({ userAgent, platform, hasTouch, hasChrome }: Browser) {
  const agent = userAgent.toLowerCase();
  const isAndroid = /android|htc/.test(agent) || platform.toLowerCase().includes('linux');
  const isIPad = !isAndroid && agent.includes('ipad');
  const isIPhone = !isAndroid && /ipod|iphone/.test(agent);
  const isIOS = isIPad || isIPhone;
  const isTablet =
    /ipad|playbook/.test(agent) ||
    (agent.includes('android') && (!agent.includes('mobile') || agent.includes('vrd-al09'))) ||
    (agent.includes('firefox') && agent.includes('tablet'));
  return {
    isTouch: hasTouch,
    isAndroid,
    isIPad,
    isIPhone,
    isIOS,
    isWeixin: agent.includes('micromessenger'),
    isChrome: hasChrome,
    isPC: !isAndroid && !isIOS,
    isTablet,
  };
}

/** The name of the app that shows this page. */
export const getAppId = (agent = userAgent): string =>
  ['qelapp', 'velmora'].find(token => agent.includes(token)) ?? 'unknown';
