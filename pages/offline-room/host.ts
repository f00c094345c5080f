/** The client, as the room for a downloaded lesson uses it. What a client may lack is optional here. */
import type { createPlayers } from '../../src/bridge/page/media/players';
import type { EV2Client } from '../../src/bridge/page/room/ev2-client';
import type { OfflineLectureRecord } from '../../src/vocabulary/downloaded-lessons';
import type { RoomMethods } from '../room/kernel/host';

/** The stored lesson, and what the client adds for its player. */
export type HostRecord = Partial<OfflineLectureRecord> & {
  realPath?: string;
  WinStuJorn2NewPlayer?: unknown;
  new_tuvo_player?: unknown;
  pc_video_render_d3d?: unknown;
};
type PlayerModule = ReturnType<typeof createPlayers>;

export interface OfflineRoomHost {
  extInfo?: HostRecord;
  invokeMethod: Partial<RoomMethods>;
  system?: Partial<EV2Client['system']>;
  monitor?: Partial<EV2Client['monitor']>;
  QELPLAYER?: PlayerModule;
  QELPLAYERV2?: PlayerModule;
}

export const OfflineExecuteMethod = {
  saveOfflinePlayProgress: 'saveOfflinePlayProgress',
  getDecodeM3U8Path: 'getDecodeM3U8Path',
  getOfflineThemeFile: 'getOfflineThemeFile',
} as const;

/** Rejects if there is no client. If the method fails in the client, the answer is null. */
export type ExecuteOfflineMethod = (
  method: keyof typeof OfflineExecuteMethod,
  options: object,
) => Promise<unknown>;

export const createOfflineExecutor =
  ({ invokeMethod }: OfflineRoomHost): ExecuteOfflineMethod =>
  async (method, options) =>
    invokeMethod.executeMethod!(method, options);
