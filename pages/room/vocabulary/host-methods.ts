/**
 * How classroom pages name what they ask of the client, and the events with which it answers. Most names are for pages
 * of the service.
 */
import { enumOf } from '../../../src/vocabulary/table';

/** The client's own names begin with a small letter. */
function uncapitalizeNames<const Name extends string>(...names: Name[]) {
  return Object.fromEntries(names.map(name => [name, name[0]!.toLowerCase() + name.slice(1)])) as {
    readonly [N in Name]: Uncapitalize<N>;
  };
}

const COMMON_METHODS = uncapitalizeNames(
  'FeStorageLocalData',
  'EyeproMode',
  'IsNetWorkAlive',
  'ScreenShot',
  'ExitClassRoom',
  'GetAppDataTempDirectory',
  'UploadFile',
  'SetTargetOrigin',
  'GeneralGetFile',
);

export const RoomInvokeMethod = {
  ...COMMON_METHODS,
  ...uncapitalizeNames(
    'readFileAsBase64',
    'pageSwitch',
    'registerEnterRoomFlowConfig',
    'registerEnterRoomPageConfig',
    'SetBrowserViewResetZoom',
    'GoClassRoom',
    'DownloadThemeV2',
    'DownloadLecture',
    'GetMemoryData',
    'markPoint',
  ),
  ...enumOf('PCStageSwitch', 'DownloadTheme', 'EV2SetFullScreen'),
} as const;

export const ZozodAdvokeMethod = {
  ...COMMON_METHODS,
  ...uncapitalizeNames('CloseClassWindow', 'watchSignalContainerChange'),
  ...enumOf('EV2ReadyPage'),
} as const;

export const D3DInvokeMethod = enumOf(
  'getNativeWindowHandleID',
  'createD3DChildWindow',
  'destoryD3DChildWindow',
  'changeD3DChildWindowVisible',
  'changeD3DChildWindow',
);

export const RoomInvokeCallback = {
  ReloadPlugin: 'reloadPlugin',
  RetOSVersion: 'EV2RetOSVersion',
  RetIsNetWorkAlive: 'EV2RetIsNetWorkAlive',
  RetScreenShot: 'EV2RetScreenShot',
  RetAppDataTempDirectory: 'EV2RetAppDataTempDirectory',
  RetUploadFile: 'EV2RetUploadFile',
  PC_ReadFileCB: 'EV2PC_ReadFileCB',
  RetGeneralGetFile: 'EV2GeneralGetFileCallback',
} as const;

export const RoomSystemMethod = uncapitalizeNames('GetNetwork', 'GetVolume', 'isSystemIdle');

export const AudioInvokeMethod = uncapitalizeNames(
  'StartAudio',
  'CloseAudio',
  'PauseAudio',
  'ResumeAudio',
  'SeekAudio',
  'SpeedAudio',
  'GetAudioCurPosition',
  'GetAudioDuration',
  'CleanupAllAudio',
);
