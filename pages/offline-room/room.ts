/**
 * The one lesson of this page, with all that its components share. `main.ts` makes it, and components get it by
 * `useRoom`.
 */
import { type InjectionKey, inject } from 'vue';
import { Dacet } from '../room/kernel/dacet';
import { createOfflineExecutor, type OfflineRoomHost } from './host';
import { createCommonData } from './lesson/common-data';
import { LayoutConfigReader } from './lesson/layout';
import { createDialog, createToast, type DialogOptions } from './notices/notices';
import { PageBus } from './page/bus';
import { LessonSkin } from './page/skin';
import { createStore } from './page/store';
import { createPicturePlacement } from './picture/lesson-picture';
import { LessonFilmPlayer } from './player/room-player';

export function createLessonRoom(host: OfflineRoomHost) {
  const CommonData = createCommonData(host.extInfo);
  const executeOfflineMethod = createOfflineExecutor(host);
  const skin = new LessonSkin(CommonData, executeOfflineMethod);
  const layout = new LayoutConfigReader(CommonData.getUiConfig());
  /** The client draws the film in windows of its own below the page; else the page draws it. */
  const isDrawnByClient = CommonData.pc_video_render_d3d === 1;
  const RoomPlayer = new LessonFilmPlayer({ host, lesson: CommonData, isDrawnByClient });
  // Releases the player also if the page goes without a call of `exitClassRoom`. Not on "beforeunload": the student may
  // still decide to stay.
  addEventListener('pagehide', () => RoomPlayer.destroy(true));
  /** The student leaves the room by its method `exitClassRoom`, whose hooks save what has to be kept. */
  const _dacet = new Dacet(host);

  return {
    host,
    executeOfflineMethod,
    CommonData,
    skin,
    layout,
    isDrawnByClient,
    RoomPlayer,
    ...createPicturePlacement({ host, lesson: CommonData, layout, isDrawnByClient }),
    _dacet,
    RoomStore: createStore(),
    RoomPageBus: new PageBus(),
    $toast: createToast,
    $dialog: (options: DialogOptions) => createDialog({ ...options, skin: skin.getDialogSkin() }),
    /** The way out of a room that can't go on. The dialog closes also where the client doesn't answer. */
    exitButton: {
      text: '退出教室',
      onClick(close: () => void): void {
        _dacet.invokeMethod('exitClassRoom');
        close();
      },
    },
  };
}
export type LessonRoom = ReturnType<typeof createLessonRoom>;

export const roomKey: InjectionKey<LessonRoom> = Symbol('room');
export const useRoom = (): LessonRoom => inject(roomKey)!;
