/** What a page can tell of the computer that it runs on, from the browser's own words. */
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

/** The app whose page this is: the first of the tokens that the browser names. */
export const getAppId = (tokens: readonly string[], userAgent = navigator.userAgent): string =>
  tokens.find(token => userAgent.includes(token)) ?? 'unknown';
