/** Constants for the video and sound of a classroom page. Most are for pages of the service. */
import { enumOf, type ValueOf } from '../../../src/vocabulary/table';

export const RtcRole = { HOST: 0, AUDIENCE: 1, MONITOR: 2 } as const;
export const RtcStreamMode = { RTC: 0, RTC_LIVE: 1, RTC_RTMP: 2, RTMP: 3 } as const;
export const RtcQuality = enumOf('high', 'standard', 'ultra', 'auto');
export const VideoDefinition = enumOf('HD', 'SD', 'FHD', 'AUTO');
export type VideoDefinition = ValueOf<typeof VideoDefinition>;
export const RtcScene = { LIVE: 0, MEETING: 1 } as const;
export const RtcResult = { success: 0, fail: 1 } as const;
export const RtcMediaKind = { VIDEO: 'video', AUDIO: 'audio' } as const;
export const RtcStreamCommand = enumOf(
  'subscribeStream',
  'unSubscribeStream',
  'mutePullAudio',
  'mutePullVideo',
  'getRemoteStreamStatistics',
  'destroy',
  'switchDefinition',
  'mute',
);
export const RtcStreamEvent = {
  ...enumOf('initSdkCb', 'subscribeStreamCb', 'onRoomStateChange', 'onVideoDataStatus', 'onPlayStateChange'),
  onError: 'roomEvent_onError',
} as const;
export const RtcInitState = { INIT: 0, SUCCESS: 1, FAIL: 2, PENDING: 3 } as const;
export const RtcNetworkState = { WEAKLY_NETWORK: 0, RE_ALIVE: 1, DISCONNECT: 2 } as const;
export const AudioDeviceError = {
  NONE_ERROR: 0,
  WIN_MIC_OPEN_DEFAULT: 1,
  MIC_OP_ERROR: 2,
  SPK_OP_ERROR: 3,
  WIN_MIC_ENABLE: 4,
  WIN_SPK_ENABLE: 5,
  WIN_NO_MIC: 6,
  WIN_NO_SPK: 7,
  WIN_MIC_DISABLE: 8,
  WIN_SPK_DISABLE: 9,
  WIN_MIC_NO_VOL: 10,
  WIN_MIC_RESUME_VOL: 11,
  WIN_MIC_NO_VOL_CALLBACK: 12,
  WIN_MIC_ERROR: 13,
  WIN_MIC_ACCESS_DENIED: 14,
  WIN_MIC_MUTE: 15,
  WIN_MIC_UNMUTE: 16,
  WIN_SPK_ERROR: 17,
} as const;
