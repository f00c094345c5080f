import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { closeHandle, getProcessMemory, openProcess } from '../desktop/windows/native';
import type { RunningEngine } from '../engine/engine-start';
import type { ProcessMetric } from '../types';

type MemoryUse = Pick<ProcessMetric, 'workingSetKB' | 'peakWorkingSetKB' | 'privateMemoryKB'>;

interface ProcessCpuTime {
  pid: number;
  type: string;
  /** Seconds of processor time since the process began. */
  cpuSeconds: number;
}

const run = promisify(execFile);
/** Over a shorter time, the measured processor use is mere noise. */
const MIN_INTERVAL_MS = 1000;
const NO_MEMORY: MemoryUse = { workingSetKB: 0, peakWorkingSetKB: 0, privateMemoryKB: 0 };

/** Processor and memory use of the client's own process and of all of the engine's. */
export class ProcessMetrics {
  private lastMeasurements = new Map<number, { cpuSeconds: number; measuredAt: number }>();
  private latest: { measuredAt: number; metrics: Promise<ProcessMetric[]> } | undefined;

  /** Calls within `MIN_INTERVAL_MS` share one measurement. */
  read(engine: RunningEngine | null): Promise<ProcessMetric[]> {
    const now = performance.now();
    if (!this.latest || now - this.latest.measuredAt > MIN_INTERVAL_MS)
      this.latest = { measuredAt: now, metrics: this.measure(engine) };
    return this.latest.metrics;
  }

  private async measure(engine: RunningEngine | null): Promise<ProcessMetric[]> {
    const processes = [readOwnCpuTime(), ...(engine ? await readEngineCpuTimes(engine) : [])];
    const now = performance.now();
    const memoryByPid = await readMemory(processes.map(({ pid }) => pid));
    const metrics = processes.map(({ pid, type, cpuSeconds }) => {
      const last = this.lastMeasurements.get(pid);
      const cpu = last
        ? (100 * 1000 * Math.max(0, cpuSeconds - last.cpuSeconds)) / (now - last.measuredAt)
        : 0;
      return { pid, type, cpu, ...(memoryByPid.get(pid) ?? NO_MEMORY) };
    });
    this.lastMeasurements = new Map(
      processes.map(({ pid, cpuSeconds }) => [pid, { cpuSeconds, measuredAt: now }]),
    );
    return metrics;
  }
}

function readOwnCpuTime(): ProcessCpuTime {
  const { user, system } = process.cpuUsage();
  return { pid: process.pid, type: 'Main', cpuSeconds: (user + system) / 1e6 };
}

async function readEngineCpuTimes(engine: RunningEngine): Promise<ProcessCpuTime[]> {
  const { processInfo } = await engine.browser.send('SystemInfo.getProcessInfo');
  return processInfo.map((info: { id: number; type: string; cpuTime: number }) => ({
    pid: info.id,
    type: info.type,
    cpuSeconds: info.cpuTime,
  }));
}

async function readMemory(pids: number[]): Promise<Map<number, MemoryUse>> {
  try {
    if (process.platform === 'linux') return new Map(await Promise.all(pids.map(readLinuxMemory)));
    return process.platform === 'win32' ? new Map(pids.map(readWindowsMemory)) : await readMacMemory(pids);
  } catch (error) {
    console.warn('the memory use of the processes is unknown:', error);
    return new Map();
  }
}

async function readLinuxMemory(pid: number): Promise<[number, MemoryUse]> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '');
  const read = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(status)?.[1] ?? 0);
  return [
    pid,
    { workingSetKB: read('VmRSS'), peakWorkingSetKB: read('VmHWM'), privateMemoryKB: read('RssAnon') },
  ];
}

function readWindowsMemory(pid: number): [number, MemoryUse] {
  const [QUERY_LIMITED_INFORMATION, COUNTERS_SIZE] = [0x1000, 72];
  const counters = { WorkingSetSize: 0, PeakWorkingSetSize: 0, PagefileUsage: 0 };
  const handle = openProcess(QUERY_LIMITED_INFORMATION, 0, pid);
  if (handle) {
    getProcessMemory(handle, counters, COUNTERS_SIZE);
    closeHandle(handle);
  }
  const toKilobytes = (bytes: number) => Math.round(bytes / 1024);
  return [
    pid,
    {
      workingSetKB: toKilobytes(counters.WorkingSetSize),
      peakWorkingSetKB: toKilobytes(counters.PeakWorkingSetSize),
      privateMemoryKB: toKilobytes(counters.PagefileUsage),
    },
  ];
}

async function readMacMemory(pids: number[]): Promise<Map<number, MemoryUse>> {
  const { stdout } = await run('ps', ['-o', 'pid=,rss=', '-p', pids.join(',')]);
  const rows = stdout
    .trim()
    .split('\n')
    .map(line => line.trim().split(/\s+/).map(Number));
  return new Map(
    rows.map(([pid = 0, rss = 0]) => [
      pid,
      { workingSetKB: rss, peakWorkingSetKB: rss, privateMemoryKB: rss },
    ]),
  );
}
