import { SystemInfoLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { round } from '../senders/values';
import { measureClientTotals, toClientUsage } from './client-usage';
import { readMemoryBytes } from './machine';

const LOG_INTERVAL_MS = 10_000;
const BYTES_PER_MB = 1_048_576;
let isRunning = false;

/** A line on processor and memory every ten seconds, for as long as the process lives. */
export function startUsageLog(): void {
  if (isRunning) return;
  isRunning = true;
  void logAndRepeat();
}

async function logAndRepeat(): Promise<void> {
  try {
    SystemInfoLog.info(await describeUsage());
  } catch (error) {
    SystemInfoLog.error('系统信息打点异常', messageOf(error));
  }
  setTimeout(logAndRepeat, LOG_INTERVAL_MS).unref();
}

async function describeUsage(): Promise<string> {
  const { total, free } = readMemoryBytes();
  const { cpu, ram, peak, private: privateMemory } = toClientUsage(await measureClientTotals());
  return (
    `CPU 使用率=${cpu}% 系统总内存=${round(total / BYTES_PER_MB)}MB 系统闲置内存=${round(free / BYTES_PER_MB)}MB ` +
    `常驻内存=${ram}MB 峰值内存=${peak}MB 私有内存=${privateMemory}MB`
  );
}
