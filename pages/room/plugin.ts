/** What only the classroom page has, and a Vue plug-in that offers it to every component. */
import type { App } from 'vue';
import { createViewSizes } from '../../src/bridge/page/room/view-sizes';
import { BeforeDestroyQueue } from './kernel/before-destroy';
import { handleHistory } from './kernel/history';
import { findHost } from './kernel/host';
import { RoomLogger } from './kernel/logger';
import { RoomEnv } from './kernel/room-env';
import { CommonUIApi, type OverlayDialogOptions } from './overlays/overlay-api';
import { createRoom, type Room } from './room';
import { SkinThemeStore } from './themes/skins';
import { ZozodAdvokeMethod } from './vocabulary/host-methods';

export interface RoomLayer extends Room {
  themes: SkinThemeStore;
  overlays: CommonUIApi;
  beforeDestroy: BeforeDestroyQueue;
}

/** Call it once in a page. */
export function startRoomLayer(host = findHost()): RoomLayer {
  const { bvManager } = host;
  // Some clients lack these, and the energy board needs them. Where the host object can't be changed, all else still works.
  for (const [name, method] of Object.entries(createViewSizes(bvManager)))
    if (!(name in bvManager)) Reflect.set(bvManager, name, method);
  const room = createRoom(host);
  const themes = new SkinThemeStore(host, room.data);
  return {
    ...room,
    themes,
    overlays: new CommonUIApi(room, themes),
    beforeDestroy: new BeforeDestroyQueue(host.invokeEmitOn, () =>
      room.dacet.invokeMethod(ZozodAdvokeMethod.ExitClassRoom),
    ),
  };
}

/** For room pages of the service, whose components know these names; no page of ours installs it. */
export function roomPagePlugin({ overlays, beforeDestroy, dacet, themes }: RoomLayer) {
  const isInFrame = RoomEnv.isIframe();
  const { info, debug, warn, error, trace } = RoomLogger;
  const toPagesLogger =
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
    $dacet: dacet,
    $classBeforeDestroy: beforeDestroy,
    $isLocal: RoomEnv.isLocal,
    $handleHistory: handleHistory,
    $info: toPagesLogger(info),
    $remark: (...values: unknown[]) => info('remark', ...values),
    $debug: toPagesLogger(debug),
    $warn: toPagesLogger(warn),
    $error: toPagesLogger(error),
    $trace: toPagesLogger(trace),
  };
  return { install: (app: App) => void Object.assign(app.config.globalProperties, members) };
}
