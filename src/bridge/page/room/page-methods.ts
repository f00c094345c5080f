/** `EV2Client.invokeMethod`: what a classroom page can ask of the client. Each method is one message on one channel. */

import type { PagePort } from '../../../shell/page';
import type {
  CallerIds,
  RecordingRequest,
  roomMessages,
  roomRequests,
} from '../../../vocabulary/contracts/second-generation';
import { logcat } from '../logcat';
import type { PageStore } from '../page-store';
import { injectPreDownload } from '../pre-download';
import { toTypedPort } from '../typed-port';
import { createAudioMethods } from './audio';
import type { IpcFunc } from './event-bus';
import { createForgivingRequests } from './forgiving-requests';
import { createRequestMethods } from './request-methods';
import { createStreams } from './streams';

export interface MethodHost {
  /** Read at each call. */
  getIds(): CallerIds;
  readonly bus: IpcFunc;
  readonly store: Pick<PageStore, 'get'>;
  isMeeting(): boolean;
}

type PluginAction = (action: string, params?: unknown, callback?: (result: never) => void) => void;

export function createRoomMethods(port: PagePort, host: MethodHost) {
  const room = toTypedPort<typeof roomRequests>(port);
  const callH5PluginAction: PluginAction = () => {};
  const methods = {
    ...createRequests(room, host.getIds),
    ...createForgivingRequests(room),
    ...createStreams(toTypedPort<typeof roomMessages>(port), room, port, host.bus),
    ...createAudioMethods({
      isMeeting: host.isMeeting,
      callH5PluginAction: (...args) => methods.callH5PluginAction(...args),
    }),

    // Answered in the page
    createCourseBV: async (arg: unknown) => ({
      funcName: 'EV2CreateCourseBV',
      arg,
      errNo: 0,
      errMsg: 'success',
    }),
    logcat,
    /** Does nothing by default. Views that can reach the room's page replace it by a function that asks that page. */
    callH5PluginAction,
  };
  injectPreDownload('v2', methods as never, port, host.store);
  return methods;
}

/** The page gets the main process's answer as it comes, and its failure too. */
function createRequests(room: ReturnType<typeof toTypedPort<typeof roomRequests>>, getIds: () => CallerIds) {
  const { withIds, withOptions, withArguments } = createRequestMethods(room, getIds);
  return {
    // window
    max: withIds('EV2Max'),
    mini: withIds('EV2Mini'),
    isMax: withIds('EV2IsMax'),
    getContentSize: withIds('EV2GetContentSize'),
    setBrowserViewResetZoom: withIds('EV2SetBrowserViewResetZoom'),
    errorRefresh: withIds('ErrorRefresh'),
    isSupportEyepro: withIds('EV2IsSupportEyepro'),
    eyeproMode: withOptions('EV2EyeproMode'),

    // system and data
    isNetWorkAlive: withIds('EV2IsNetWorkAlive'),
    isSystemIdle: withArguments('EV2IsSystemIdle'),
    getOSVersion: withIds('EV2GetOSVersion'),
    getAppInfo: withIds('GetAppInfo'),
    apmSwitchMatch: withIds('EV2ApmSwitchMatch'),
    feStorageLocalData: withOptions('EV2FeStorageLocalData'),

    // files
    getAppDataTempDirectory: withIds('EV2GetAppDataTempDirectory'),
    uploadFile: withOptions('EV2UploadFile'),
    explorer: withOptions('EV2Explorer'),
    deletePic: withOptions('EV2DeletePic'),
    screenShot: withOptions('EV2ScreenShot'),
    saveImg: withArguments('EV2SaveImg'),
    readFileAsBase64: withArguments('EV2ReadFileAsBase64', 2),
    videoSaveFromRoom: (recording: Omit<RecordingRequest, 'ids'>) =>
      room.request('videoSaveFromRoom', { ids: getIds(), ...recording }),

    // class
    exitClassRoom: withIds('EV2ExitClassRoom'),
    lectureBootstrap: withOptions('LectureBootstrap'),
    lectureStart: withOptions('LectureStart'),
    lectureClose: withOptions('LectureClose'),
    lectureSwitch: withOptions('LectureSwitch'),
    lectureRestart: withOptions('LectureRestart'),
    getFeedbackData: withArguments('EV2GetFeedbackData'),

    // windows of the media engine
    getNativeWindowHandleID: withArguments('Ev2GetNativeWindowHandleID', 0),
    setRenderD3DException: withArguments('Ev2SetRenderD3DException', 0),
    createD3DChildWindow: withArguments('Ev2CreateD3DChildWindow'),
    changeD3DChildWindow: withArguments('Ev2ChangeD3DChildWindow'),
    changeD3DChildWindowVisible: withArguments('Ev2ChangeD3DChildWindowVisible'),
    destoryD3DChildWindow: withArguments('Ev2DestoryD3DChildWindow'),
  };
}
