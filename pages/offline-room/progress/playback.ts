import { EV2ClientHandle, executeOfflineMethod } from '../host';
import { $dialog, $toast, CommonData, exitButton, RoomPageBus, RoomStore } from '../room';
import { LessonPlayback, type PlaybackNeeds } from './lesson-playback';

/** The room's player, and where it shows the film. */
export type Film = Pick<PlaybackNeeds, 'player' | 'picture' | 'showPicture'>;

export const createPlayback = (film: Film) =>
  new LessonPlayback({
    lesson: CommonData,
    ...film,
    bus: RoomPageBus,
    host: EV2ClientHandle,
    execute: executeOfflineMethod,
    onMissing: () =>
      $dialog({ title: '温馨提示', msg: '未获取到播放器资源地址，请联系客服', confirmBtn: exitButton }),
    onPreviewFailed() {
      void RoomStore.dispatch('setShowErrorHandle', true);
      void EV2ClientHandle.invokeMethod.setRenderD3DException?.();
    },
    toast: $toast,
  });
