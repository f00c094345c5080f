import { toCacheUrl, wantsCache } from '../native/cache-url';
import type { Data, Handler } from '../native/reply';
import { createActions } from './actions';
import { createCore } from './core';
import type { Edition } from './edition';
import { terminalCheck } from './environment';
import { ActionType, createPageEvents } from './page-events';
import { createRequests } from './requests';
import { createSound } from './sound';

/**
 * Apps cover a page until it calls `removeNativeLoading`. The SDK does so after this time, in case the page forgets.
 */
const LOADING_LIMIT_MS = 3000;

export function createPageSdk(edition: Edition) {
  const core = createCore(edition);
  const { jsBridgeInfo, iframeHybrid, postMessageHybrid, call, removeCallback } = core;
  const canUseCommon = (required?: number | string) => edition.canUseCommon(jsBridgeInfo, required);
  const actions = createActions(edition, core);
  const { listen, trigger, remove, ...listeners } = createPageEvents(edition, core);
  const audio = createSound(edition, core);

  /** Sends any action by its name: those that begin with `core_` as messages, others by `iframeHybrid`. */
  function hybrid(action: string, params?: Data | Handler, handler?: Handler) {
    if (edition.hybridReturnsPromise) return call(action, params, handler);
    const send = action.startsWith('core_') ? postMessageHybrid : iframeHybrid;
    send(action, params, handler);
    return undefined;
  }

  const canRemoveLoading = edition.hybridReturnsPromise ? canUseCommon : () => jsBridgeInfo.isNewJsBridge;
  if (edition.isInApp) {
    setTimeout(() => {
      if (canRemoveLoading()) actions.removeNativeLoading().catch(() => {});
    }, LOADING_LIMIT_MS);
  }

  return {
    ActionType,
    jsBridgeInfo,
    canUseCommon,
    postMessageHybrid,
    iframeHybrid,
    hybrid,
    removeCallback,
    terminalCheck,
    listen,
    trigger,
    remove,
    ...listeners,
    ...actions,
    audio,
    core_audio: audio,
    ...createRequests(edition, core),
    transformCacheUrl: (url: string) => (wantsCache(location.search) ? toCacheUrl(url) : url),
  };
}
