/** Puts the services of a classroom page on every component of it. */
import type { App } from 'vue';
import { appKernel } from './kernel/app-kernel';
import { BeforeDestroyQueue } from './kernel/before-destroy';
import { _dacet } from './kernel/dacet';
import { handleHistory } from './kernel/history';
import { installPageLogging, RoomLogger, StuLoggerModule } from './kernel/logger';
import { RoomEnv } from './kernel/room-env';
import { CommonUIApi, type OverlayDialogOptions } from './overlays/overlay-api';
import type { RoomThemes } from './overlays/themes';
import { RoomStore } from './store/room-store';
import { themeStore } from './themes/skins';

export interface RoomLayer {
  store: typeof RoomStore;
  overlays: CommonUIApi;
  beforeDestroy: BeforeDestroyQueue;
  kernel: typeof appKernel;
}

/** Starts what every page of a classroom has; once in a page. */
export function startRoomLayer(themes: RoomThemes = themeStore): RoomLayer {
  Object.assign(globalThis, { _dacet });
  installPageLogging({
    repository: '',
    modules: Object.values(StuLoggerModule),
    level: import.meta.env?.DEV ? 0 : 2,
    timeShow: false,
  });
  return {
    store: RoomStore,
    overlays: new CommonUIApi(themes),
    beforeDestroy: new BeforeDestroyQueue(),
    kernel: appKernel,
  };
}

export function roomPagePlugin({ overlays, beforeDestroy }: RoomLayer, themes: RoomThemes) {
  const isInFrame = RoomEnv.isIframe();
  const { info, debug, warn, error, trace } = RoomLogger;
  const toPages =
    (log: typeof info) =>
    (...values: unknown[]) =>
      log('pages', ...values);

  const members = {
    $toast(options: string | { msg?: string }) {
      if (!isInFrame) return overlays.toast(options);
      console.log('[toast] a frame asks the page around it: isProxy');
      const message = typeof options === 'string' ? { msg: options } : options;
      return overlays.toast({ ...message, isProxy: true });
    },
    $dialog(options: OverlayDialogOptions) {
      if (!isInFrame)
        return overlays.dialog({ ...options, skin: themes.getSkinDialog() as OverlayDialogOptions['skin'] });
      console.error('[dialog] a frame has no dialogs');
      return undefined;
    },
    $dacet: _dacet,
    $classBeforeDestroy: beforeDestroy,
    $isLocal: RoomEnv.isLocal,
    $handleHistory: handleHistory,
    $info: toPages(info),
    $remark: (...values: unknown[]) => info('remark', ...values),
    $debug: toPages(debug),
    $warn: toPages(warn),
    $error: toPages(error),
    $trace: toPages(trace),
  };
  return { install: (app: App) => void Object.assign(app.config.globalProperties, members) };
}
