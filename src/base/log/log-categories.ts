import { enumOf } from '../../vocabulary/table';

/** The category texts of log lines. "PCStage" and "PcStage" are two. */
export const ModuleName = {
  ...enumOf('ubs', 'IPC', 'BVM', 'BV', 'BWM', 'BW', 'DoubleCloud', 'JSAPI', 'HTTP', 'FE', 'FileManager'),
  ...enumOf('AppUpgrade', 'SystemInfo', 'CheckNetwork', 'Tracing', 'Courseware', 'Performance', 'Launch'),
  ...enumOf('APPInit', 'BeforeClass', 'CrashNode', 'UpdateSystemTime', 'PPAPI', 'Logger', 'OfflineDownload'),
  ...enumOf('SwitchTest', 'Md5File', 'CommonDownload', 'BusinessContainer', 'BusinessContainerManager'),
  ...enumOf('GoClassRoom', 'SystemPerformance', 'ContainerSetup', 'BaseFile', 'Download', 'Crash'),
  ...enumOf('HttpRequest', 'LocalData', 'MemoryData', 'CommonData', 'AppUpdate', 'ChildProcess', 'PCStage'),
  ...enumOf('ContainerMethod', 'ThemeDownload', 'ErrorTips', 'testAisdkLog', 'Folder', 'File', 'MainFlow'),
  ...enumOf('Container', 'ContainerManager'),
  IPCManager: 'IpcManager',
  ...enumOf('EV2AppInit', 'SignalManager', 'ContainerSignalManager', 'LocalSignal', 'NoteSignal'),
  ...enumOf('PureSignal', 'SignalSetup', 'UIHub', 'SocketManager', 'SocketLiteManager', 'SocketService'),
  ...enumOf('WebSocketClient', 'SocketMarkPoint', 'SocketTrack', 'SocketUlmoTestLog', 'PcStage', 'Cookie'),
  ...enumOf(
    'Lorq',
    'APM',
    'LifeCycleTask',
    'TryCatch',
    'Regedit',
    'systemAdapter',
    'BwManager',
    'netRequest',
  ),
  ...enumOf('Protocol', 'HotUpdateLog', 'GrayControl', 'CDNRetry', 'AiCrash', 'Cos', 'Event', 'User'),
} as const;
