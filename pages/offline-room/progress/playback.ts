import type { LessonRoom } from '../room';
import { LessonPlayback } from './lesson-playback';

export const createPlayback = (room: LessonRoom) =>
  new LessonPlayback({
    lesson: room.CommonData,
    player: room.RoomPlayer,
    findDrawTarget: room.findDrawTarget,
    showPicture: () => void room.ClipHoleManager.open(),
    bus: room.RoomPageBus,
    host: room.host,
    execute: room.executeOfflineMethod,
    onMissing: () =>
      room.$dialog({
        title: '温馨提示',
        msg: '未获取到播放器资源地址，请联系客服',
        confirmBtn: room.exitButton,
      }),
    onPreviewFailed() {
      void room.RoomStore.dispatch('setShowErrorHandle', true);
      void room.host.invokeMethod.setRenderD3DException?.();
    },
    toast: room.$toast,
  });
