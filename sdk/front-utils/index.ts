/** Helpers for the service's pages: texts for dates, requests, storage, sizes, pictures, animations. */
import { reLoginDialog } from '../hybrid/dialogs';
import { userAgent } from '../native/page';
import { MAIN_ORIGIN } from '../router/settings';
import { deviceOf } from './device';
import { createHttp } from './http';
import { StrongPrompt } from './strong-prompt';
import { createTap } from './tap';

const hasPage = typeof document !== 'undefined';

const device = deviceOf({
  userAgent,
  platform: hasPage ? navigator.platform : '',
  hasTouch: hasPage && 'ontouchend' in document,
  hasChrome: 'chrome' in globalThis,
});
export const { isTouch, isAndroid, isIPad, isIPhone, isIOS, isWeixin, isChrome, isPC, isTablet } = device;

const prompt = new StrongPrompt(`${MAIN_ORIGIN}/static/teach-error/teach-error/index.html`);
export const $http = createHttp({ reLoginDialog, prompt });

/** A plug-in for Vue 3, with the directive `v-tap`. */
export const tap = {
  install(app: { directive(name: string, directive: object): unknown }): void {
    app.directive('tap', createTap());
  },
};

export { Animation, Frame } from './animation';
export { autoRem } from './auto-rem';
export { Calendar } from './calendar';
export { formatDuration, getTimeIntervalCount } from './dates';
export { getAppId } from './device';
export { formatDate } from './format-date';
export { promise } from './http';
export { qelImgSrc } from './picture-address';
export { Preload } from './preload';
export { queryToJson } from './query';
export { LocalStorage, SessionStorage } from './storage';
