/** Nothing calls these functions, and no build contains them. If you take the client over, you may delete this folder. */
import { reLoginDialog } from '../../sdk/hybrid';
import { formatDate } from '../kit/format-date';
import { Animation, Frame } from './animation';
import { autoRem } from './auto-rem';
import { Calendar } from './calendar';
import { formatDuration, getTimeIntervalCount } from './dates';
import { deviceOf, getAppId } from './device';
import { createHttp, promise } from './http';
import { qelImgSrc } from './picture-address';
import { Preload } from './preload';
import { queryToJson } from './query';
import { LocalStorage, SessionStorage } from './storage';
import { StrongPrompt } from './strong-prompt';
import { createTap } from './tap';

export interface FrontSettings {
  /** Names of the service's apps in the user agent. */
  appTokens: readonly string[];
  pictures: Parameters<typeof qelImgSrc>[1];
  errorPage: string;
}

export function createFrontUtils({ appTokens, pictures, errorPage }: FrontSettings) {
  const device = deviceOf({
    userAgent: navigator.userAgent,
    platform: navigator.platform,
    hasTouch: 'ontouchend' in document,
    hasChrome: 'chrome' in globalThis,
  });
  return {
    ...{ formatDate, formatDuration, getTimeIntervalCount, queryToJson },
    ...device,
    getAppId: () => getAppId([...appTokens, 'velmora']),
    $http: createHttp({ reLoginDialog, prompt: new StrongPrompt(errorPage) }),
    ...{ promise, SessionStorage, LocalStorage, autoRem },
    qelImgSrc: (id: string, prefix?: string, isAlternate?: boolean) =>
      qelImgSrc(id, pictures, prefix, isAlternate),
    ...{ Calendar, Preload, Frame, Animation },
    tap: { install: (app: import('vue').App) => void app.directive('tap', createTap(device)) },
  };
}
