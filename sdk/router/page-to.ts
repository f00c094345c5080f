/** Opens a page of the service: in an app in a new window, elsewhere in place of this page. */
import type { Handler } from '../native/reply';
import { MAIN_ORIGIN, PAGES_PATH } from './settings';
import { createPageKey, createPagePath, type Target, type WindowOpeners } from './target';

export interface Destination extends Target {
  origin?: string;
  pathPrefix?: string;
  /** The page's address or key (`qel://course/page/detail`), instead of `module`, `page` and `params`. */
  url?: string;
}

interface Surroundings extends WindowOpeners {
  isInApp: boolean;
  /** The app knows the service's pages by their keys, and has the addresses itself. */
  knowsPages: boolean;
}

const PAGE_KEY_PATTERN = /^qel:\/\/([^/]+)\/page\/([\w-]+)(.*)$/;

function addressOf({ origin = MAIN_ORIGIN, pathPrefix = PAGES_PATH, ...to }: Destination): string {
  return origin + createPagePath(to, pathPrefix);
}

const navigate = (to: Destination): void => {
  location.href = typeof to.url === 'string' ? to.url : addressOf(to);
};

export const createPageTo =
  ({ isInApp, knowsPages, core_openWindow, core_openUrl }: Surroundings) =>
  (to: Destination, handler?: Handler, fallback: (to: Destination) => void = navigate) => {
    const { url, ...otherOptions } = to;
    const match = typeof url === 'string' ? PAGE_KEY_PATTERN.exec(url) : undefined;
    const target = match ? { ...otherOptions, module: match[1], page: match[2], params: match[3] } : to;
    if (!isInApp) {
      fallback(target);
      return undefined;
    }
    if (typeof url === 'string' && !match) return core_openWindow({ ...otherOptions, pageUrl: url }, handler);
    const { module: _module, page: _page, params: _params, ...options } = target;
    return knowsPages
      ? core_openUrl({ ...options, pageKey: createPageKey(target) }, handler)
      : core_openWindow({ ...options, pageUrl: addressOf(target) }, handler);
  };
