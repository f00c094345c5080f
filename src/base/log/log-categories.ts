import { named } from '../../vocabulary/table';

/** The category texts of log lines. "PCStage" and "PcStage" are two. */
export const ModuleName = {
  ...named('ubs', 'IPC', 'BVM', 'BV', 'BWM', 'BW', 'DoubleCloud', 'JSAPI', 'HTTP', 'FE', 'FileManager'),
  ...named('AppUpgrade', 'SystemInfo', 'CheckNetwork', 'Tracing', 'Courseware', 'Performance', 'Launch'),
  ...named('APPInit', 'BeforeClass', 'CrashNode', 'UpdateSystemTime', 'PPAPI', 'Logger', 'OfflineDownload'),
  ...named('SwitchTest', 'Md5File', 'CommonDownload', 'BusinessContainer', 'BusinessContainerManager'),
  ...named('GoClassRoom', 'SystemPerformance', 'ContainerSetup', 'BaseFile', 'Download', 'Crash'),
  ...named('HttpRequest', 'LocalData', 'MemoryData', 'CommonData', 'AppUpdate', 'ChildProcess', 'PCStage'),
  ...named('ContainerMethod', 'ThemeDownload', 'ErrorTips', 'testAisdkLog', 'Folder', 'File', 'MainFlow'),
  ...named('Container', 'ContainerManager'),
  IPCManager: 'IpcManager',
  ...named('EV2AppInit', 'SignalManager', 'ContainerSignalManager', 'LocalSignal', 'NoteSignal'),
  ...named('PureSignal', 'SignalSetup', 'UIHub', 'SocketManager', 'SocketLiteManager', 'SocketService'),
  ...named('WebSocketClient', 'SocketMarkPoint', 'SocketTrack', 'SocketUlmoTestLog', 'PcStage', 'Cookie'),
  ...named('Lorq', 'APM', 'LifeCycleTask', 'TryCatch', 'Regedit', 'systemAdapter', 'BwManager', 'netRequest'),
  ...named('Protocol', 'HotUpdateLog', 'GrayControl', 'CDNRetry', 'AiCrash', 'Cos', 'Event', 'User'),
} as const;
