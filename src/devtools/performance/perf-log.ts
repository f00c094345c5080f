import { statSync } from 'node:fs';
import { join } from 'node:path';
import { FileOperation } from '../../base/files/line-files';
import { appState, STATE } from '../../base/store/state-hub';
import { dateFormat } from '../../base/tools/dates';
import { APP_USER_LOCAL_DATA_PATH } from '../../config';
import { application, desktop } from '../../shell';
import type { ProcessMetric, Unsubscribe } from '../../shell/types';

const DEFAULT_CONFIG = {
  /** Time between two lines. Milliseconds. */
  interval: 2000,
  /** A file larger than this is begun anew when the next run starts. Bytes. */
  maxFileSize: 20 * 1024 * 1024,
};
type PerfConfig = typeof DEFAULT_CONFIG;
/** Longer lists of processes are counted, not printed. */
const MAX_PRINTED_PROCESSES = 10;

type SourceTypes = ReadonlyMap<number, string>;

/**
 * Writes what every process of the client uses into a file, by default a line every two seconds. The last line of a run
 * tells which courseware ran in which process.
 */
export class PerfAnalysisManager {
  private static instance: PerfAnalysisManager | undefined;

  /** Returns the one manager. To give it other settings, call `resetInstance` first. */
  static getInstance(config?: Partial<PerfConfig>): PerfAnalysisManager {
    PerfAnalysisManager.instance ??= new PerfAnalysisManager(config);
    return PerfAnalysisManager.instance;
  }

  /** Ends the run, if there is one. The next call of `getInstance` makes a new manager. */
  static resetInstance(): void {
    PerfAnalysisManager.instance?.destroy();
    PerfAnalysisManager.instance = undefined;
  }

  private readonly config: PerfConfig;
  private file: FileOperation | undefined;
  private timer: NodeJS.Timeout | undefined;
  private removeQuitHandler: Unsubscribe | undefined;

  constructor(
    config: Partial<PerfConfig> = {},
    private readonly logFile = join(APP_USER_LOCAL_DATA_PATH, 'performance_analysis.log'),
  ) {
    this.config = { ...DEFAULT_CONFIG, ...config };
  }

  getConfig(): PerfConfig {
    return { ...this.config };
  }

  isActive(): boolean {
    return this.file !== undefined;
  }

  /** Starts a run. Returns false when that fails, or when one is under way. */
  start(): boolean {
    if (this.isActive()) {
      console.warn('Performance analysis is already running');
      return false;
    }
    try {
      console.log('[PerfAnalysisManager] Starting performance analysis');
      printSourceTypes('start');
      this.file = this.openFile();
      this.timer = setInterval(() => void this.collect(), this.config.interval);
      this.removeQuitHandler ??= application.on('before-quit', () => this.isActive() && this.stop());
      console.log('Performance analysis started successfully');
      return true;
    } catch (error) {
      console.error('Failed to start performance analysis:', error);
      this.file = undefined;
      return false;
    }
  }

  /** Ends the run, and opens its file on the desktop. */
  stop(): void {
    const { file } = this;
    if (!file) {
      console.warn('Performance analysis is not running');
      return;
    }
    console.log('[PerfAnalysisManager] Stopping performance analysis');
    printSourceTypes('stop');
    clearInterval(this.timer);
    this.file = undefined;
    try {
      const line = createConfigLine(appState.getState(STATE.PERFORMANCE.PID_SOURCETYPE_MAP));
      console.log('Performance analysis config status:', line.configStatus);
      file.write(`${JSON.stringify(line)}\n`);
      console.log('Performance analysis stopped successfully');
    } catch (error) {
      console.error('Error stopping performance analysis:', error);
    }
    void this.openLog();
  }

  destroy(): void {
    if (this.isActive()) this.stop();
    this.removeQuitHandler?.();
    this.removeQuitHandler = undefined;
    console.log('PerfAnalysisManager destroyed');
  }

  /** Opens the file on the desktop. Returns false when there is none, or when it can't be opened. */
  async openLog(): Promise<boolean> {
    const { logFile } = this;
    if (!statSync(logFile, { throwIfNoEntry: false })) {
      console.warn('Performance analysis log file does not exist:', logFile);
      return false;
    }
    const error = await desktop.openPath(logFile);
    if (error) console.error('Failed to open performance analysis log file:', error);
    else console.log('Performance analysis log file opened:', logFile);
    return !error;
  }

  private openFile(): FileOperation {
    const size = statSync(this.logFile, { throwIfNoEntry: false })?.size ?? 0;
    const isTooLarge = size > this.config.maxFileSize;
    if (isTooLarge) console.log('Old log file removed due to size limit');
    return new FileOperation(this.logFile, isTooLarge);
  }

  private async collect(): Promise<void> {
    const { file } = this;
    try {
      const line = `${JSON.stringify(createDataLine(await application.metrics()))}\n`;
      // The run may have ended meanwhile, and its last line is written.
      if (file === this.file) file?.write(line);
    } catch (error) {
      console.error('Error collecting performance metrics:', error);
    }
  }
}

/** The first manager. It is no longer the one in use after a call of `resetInstance`. */
export const perfAnalysisManager = PerfAnalysisManager.getInstance();

/** Starts a run as soon as the shell is ready. The returned function ends it. */
export function startPerfAnalysis(): () => void {
  const manager = PerfAnalysisManager.getInstance();
  if (application.isReady) manager.start();
  const cancel = application.once('ready', () => manager.start());
  return () => {
    cancel();
    manager.stop();
  };
}

const createDataLine = (metrics: readonly ProcessMetric[]) => ({
  timestamp: dateFormat(),
  pid: process.pid,
  metrics: metrics.map(({ pid, type, cpu, workingSetKB, peakWorkingSetKB }) => ({
    pid,
    type,
    cpu: { percentCPUUsage: cpu },
    memory: { workingSetSize: workingSetKB, peakWorkingSetSize: peakWorkingSetKB },
  })),
  type: 'DATA',
});

const createConfigLine = (sourceTypes: SourceTypes) => ({
  timestamp: dateFormat(),
  pid: process.pid,
  config: sourceTypes.size > 0 ? [...sourceTypes] : null,
  configStatus: sourceTypes.size > 0 ? 'available' : 'empty',
  type: 'CONFIG',
});

function printSourceTypes(moment: 'start' | 'stop'): void {
  const sourceTypes: SourceTypes = appState.getState(STATE.PERFORMANCE.PID_SOURCETYPE_MAP);
  const { size } = sourceTypes;
  console.log(`[PerfAnalysisManager] Current PID mappings at ${moment}: ${size} entries`);
  if (size === 0 || size >= MAX_PRINTED_PROCESSES) return;
  console.log(`[PerfAnalysisManager] PID mappings at ${moment}: ${JSON.stringify([...sourceTypes])}`);
}
