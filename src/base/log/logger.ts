/**
 * One logger for each category. A call never waits and never fails. Its line goes to the process's console, which
 * `log-files.ts` redirects to the log files.
 */
import { runtimeConfig } from '../../config';
import { ModuleName } from './log-categories';

export type FileLevel = 'TRACE' | 'DEBUG' | 'INFO' | 'ERROR' | 'FATAL' | 'MARK';

export class CategoryConsole {
  constructor(readonly module = '') {}

  trace(...args: unknown[]): void {
    this.write('TRACE', args);
  }
  debug(...args: unknown[]): void {
    this.write('DEBUG', args);
  }
  log(...args: unknown[]): void {
    this.write('INFO', args);
  }
  info(...args: unknown[]): void {
    this.write('INFO', args);
  }
  error(...args: unknown[]): void {
    this.write('ERROR', args);
  }
  fatal(...args: unknown[]): void {
    this.write('FATAL', args);
  }
  mark(...args: unknown[]): void {
    this.write('MARK', args);
  }
  /** Only printed, never in a file. */
  warn(...args: unknown[]): void {
    this.write('WARN', args);
  }

  private write(level: FileLevel | 'WARN', args: unknown[]): void {
    try {
      console.log(this.module, level, ...args);
    } catch {
      // A value that can't be printed loses its line, but must not make the caller fail.
    }
  }
}

export const category = (name: string) => new CategoryConsole(name);

export const UbsLog = category(ModuleName.ubs);
export const IpcLog = category(ModuleName.IPC);
export const BvmLog = category(ModuleName.BVM);
export const BvLog = category(ModuleName.BV);
export const BwmLog = category(ModuleName.BWM);
export const BwLog = category(ModuleName.BW);
export const DoubleCloudLog = category(ModuleName.DoubleCloud);
export const PageApiLog = category(ModuleName.JSAPI);
export const HttpLog = category(ModuleName.HTTP);
export const FeLog = category(ModuleName.FE);
export const FileManagerLog = category(ModuleName.FileManager);
export const AppUpgradeLog = category(ModuleName.AppUpgrade);
export const SystemInfoLog = category(ModuleName.SystemInfo);
export const CheckNetworkLog = category(ModuleName.CheckNetwork);
export const TracingLog = category(ModuleName.Tracing);
export const CoursewareLog = category(ModuleName.Courseware);
export const PerformanceLog = category(ModuleName.Performance);
export const LaunchLog = category(ModuleName.Launch);
export const APPInitLog = category(ModuleName.APPInit);
export const BeforeClassLog = category(ModuleName.BeforeClass);
export const CrashNodeLog = category(ModuleName.CrashNode);
export const UpdateSystemTimeLog = category(ModuleName.UpdateSystemTime);
export const PPAPILog = category(ModuleName.PPAPI);
export const LogLogger = category(ModuleName.Logger);
export const OfflineLog = category(ModuleName.OfflineDownload);
export const Md5FileLog = category(ModuleName.Md5File);
export const CommonDownloadLog = category(ModuleName.CommonDownload);
export const BusinessContainerLog = category(ModuleName.BusinessContainer);
export const BusinessContainerManagerLog = category(ModuleName.BusinessContainerManager);
export const GoClassRoomLog = category(ModuleName.GoClassRoom);
export const SystemPerformanceLog = category(ModuleName.SystemPerformance);
export const ContainerSetupLog = category(ModuleName.ContainerSetup);
export const BaseFileLog = category(ModuleName.BaseFile);
export const DownloadLog = category(ModuleName.Download);
export const CrashLog = category(ModuleName.Crash);
export const LocalDataLog = category(ModuleName.LocalData);
export const MemoryDataLog = category(ModuleName.MemoryData);
export const CommonDataLog = category(ModuleName.CommonData);
export const AppUpdateLog = category(ModuleName.AppUpdate);
export const ChildProcessLog = category(ModuleName.ChildProcess);
export const PCStageLog = category(ModuleName.PCStage);
export const ContainerMethodLog = category(ModuleName.ContainerMethod);
export const ThemeDownloadLog = category(ModuleName.ThemeDownload);
export const ErrorTipsLog = category(ModuleName.ErrorTips);
export const testAisdkLog = category(ModuleName.testAisdkLog);
export const FolderLog = category(ModuleName.Folder);
export const FileLog = category(ModuleName.File);
export const MainLog = category(ModuleName.MainFlow);
export const ContainerLog = category(ModuleName.Container);
export const ContainerManagerLog = category(ModuleName.ContainerManager);
export const IPCManagerLog = category(ModuleName.IPCManager);
export const EV2AppInitLog = category(ModuleName.EV2AppInit);
export const SignalManagerLog = category(ModuleName.SignalManager);
export const ContainerSignalManagerLog = category(ModuleName.ContainerSignalManager);
export const LocalSignalLog = category(ModuleName.LocalSignal);
export const NoteSignalLog = category(ModuleName.NoteSignal);
export const PureSignalLog = category(ModuleName.PureSignal);
export const SignalSetupLog = category(ModuleName.SignalSetup);
export const UIHubLog = category(ModuleName.UIHub);
export const SocketManagerLog = category(ModuleName.SocketManager);
export const SocketLiteManager = category(ModuleName.SocketLiteManager);
export const SocketServiceLog = category(ModuleName.SocketService);
export const WebSocketClientLog = category(ModuleName.WebSocketClient);
export const SocketMarkPointLog = category(ModuleName.SocketMarkPoint);
export const SocketTrackLog = category(ModuleName.SocketTrack);
export const SocketTestLog = category(ModuleName.SocketUlmoTestLog);
export const PcStageLog = category(ModuleName.PcStage);
export const CookieLog = category(ModuleName.Cookie);
export const LorqLog = category(ModuleName.Lorq);
export const APM = category(ModuleName.APM);
export const LifeCycleTaskLog = category(ModuleName.LifeCycleTask);
export const TryCatchLog = category(ModuleName.TryCatch);
export const RegeditLog = category(ModuleName.Regedit);
export const systemAdapterLog = category(ModuleName.systemAdapter);
export const BwManagerLog = category(ModuleName.BwManager);
export const netRequestLog = category(ModuleName.netRequest);
export const ProtocolLog = category(ModuleName.Protocol);
export const HotUpdateLog = category(ModuleName.HotUpdateLog);
export const GrayControlLog = category(ModuleName.GrayControl);
export const CDNRetry = category(ModuleName.CDNRetry);
export const AiCrashLog = category(ModuleName.AiCrash);
export const CosLog = category(ModuleName.Cos);
export const EventLog = category(ModuleName.Event);
export const User = category(ModuleName.User);

/** Writes a console line of a page to the page log. */
export function feLogger(moduleName: string, msg: string): void {
  const { feLogCounter, logOpenAll } = runtimeConfig;
  const repeatCount = Math.trunc(Number(feLogCounter)) || 0;
  if (repeatCount > 0) {
    for (let line = 0; line < repeatCount; line++) FeLog.info(`${moduleName} ${msg}`);
  } else if (Number(logOpenAll) === 1 || !isDebugChatter(msg)) {
    FeLog.info(`${moduleName} ${msg}`);
  }
}

/** Single lines only: a stack trace that mentions "debug" is worth keeping. */
const isDebugChatter = (msg: string) =>
  /^.*\b(debug|trace)\b.*$/i.test(msg) && !/[\n\r\u2028\u2029]/.test(msg);
