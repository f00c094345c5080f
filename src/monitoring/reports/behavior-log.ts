import { createReadStream } from 'node:fs';
import { createInterface } from 'node:readline';
import { LOG_PATHS } from '../../base/log/log-files';
import { UbsLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { application } from '../../shell';
import type { Page } from '../../shell/types';
import { nodePlayerCodeError, nodePlayerCodeUbs } from '../../vocabulary';
import { kilobytesToMegabytes } from '../senders/values';
import { measureClientTotals, toClientUsage } from '../system/client-usage';
import { performanceInstance } from './performance';

/** The members of the room window's record that are read here. */
export interface RoomWindowRecord {
  currentWindow: { readonly page: Page } | null;
  browserViews: Record<string, { bv: { readonly page: Page } }>;
}

const PLAYER_IS_READY = 2;
const LISTEN_INTERVAL_MS = 60_000;

/** Logs what the native player and the room's processes do during a class. Nothing here throws or rejects. */
export class BehaviorLog {
  private timer: NodeJS.Timeout | undefined;

  nodePlayerUbs(options: { target: number | string }): void {
    const step = Number(options.target);
    if (step === PLAYER_IS_READY) performanceInstance.metricsReport({ hi: 7 });
    writeBehavior(nodePlayerCodeUbs().get(step));
  }

  nodePlayerError(options: { catch: number | string; extcode?: unknown }): void {
    performanceInstance.metricsReport({ hi: -7 });
    writeBehavior(nodePlayerCodeError().get(Number(options.catch)), options.extcode);
  }

  /** The lines of this run's log that come from the window and view managers. */
  async getSimpleLog(): Promise<string[]> {
    const lines: string[] = [];
    try {
      const input = createReadStream(LOG_PATHS.SIMPLE_LOG_PATH.location);
      for await (const line of createInterface({ input })) if (/BWM|BVM/.test(line)) lines.push(line);
    } catch {
      // The lines that could be read are returned.
    }
    return lines;
  }

  async markPerfLog(extMsg = 'unknown'): Promise<string> {
    const { cpu, ram, peak, private: privateMemory } = toClientUsage(await measureClientTotals());
    const [cpuText, ramText, peakText, privateText] = [cpu, ram, peak, privateMemory].map(figure =>
      figure.toFixed(2),
    );
    const line = `课中性能标记=${extMsg} CPU 使用率=${cpuText}% 常驻内存=${ramText}MB 峰值内存=${peakText}MB 私有内存=${privateText}MB`;
    UbsLog.info(line);
    return line;
  }

  /** Logs a line each minute for the room window and each of its views. A call for another room replaces the first. */
  openListenTask(room: RoomWindowRecord): void {
    this.closeListenTask();
    UbsLog.log('BWBV监听频率', LISTEN_INTERVAL_MS);
    const scheduleNext = () => {
      const timer = setTimeout(async () => {
        await logProcesses(room);
        if (timer === this.timer) scheduleNext();
      }, LISTEN_INTERVAL_MS);
      this.timer = timer;
    };
    scheduleNext();
  }

  closeListenTask(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }
}

export const behaviorLog = new BehaviorLog();

function writeBehavior(tag = '', message: unknown = '', code = ''): void {
  UbsLog.info(`<${tag}>, 信息如下: ${message}, ${code}`);
}

async function logProcesses({ currentWindow, browserViews }: RoomWindowRecord): Promise<void> {
  const watchedPages = [
    ...(currentWindow ? [{ type: 'BW', name: 'roomBW', page: currentWindow.page }] : []),
    ...Object.entries(browserViews).map(([name, { bv }]) => ({ type: 'BV', name, page: bv.page })),
  ];
  try {
    const metrics = await application.metrics();
    for (const { type, name, page } of watchedPages) {
      const pid = await page.getOSProcessId().catch(() => 0);
      const process = metrics.find(metric => metric.pid === pid);
      if (!process) continue;
      const memory = kilobytesToMegabytes(process.workingSetKB).toFixed(2);
      UbsLog.info(
        `课中进程监听 - Type: ${type}, Name: ${name}, CPU:  ${(process.cpu || 0).toFixed(2)}%, Memory: ${memory}MB`,
      );
    }
  } catch (error) {
    UbsLog.error('BWBV监听CPU、内存出错,', messageOf(error));
  }
}
