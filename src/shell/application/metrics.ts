import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { closeHandle, getProcessMemory, openProcess } from '../desktop/windows/native';
import type { RunningEngine } from '../engine/engine-start';
import type { ProcessMetric } from '../types';

type Memory = Pick<ProcessMetric, 'workingSet' | 'peakWorkingSet' | 'privateBytes'>;

interface CpuTime {
  pid: number;
  type: string;
  /** Seconds of processor time since the process began. */
  cpuTime: number;
}

const run = promisify(execFile);
/** Over a shorter time, the measured processor use is mere noise. */
const MIN_INTERVAL_MS = 1000;
const NO_MEMORY: Memory = { workingSet: 0, peakWorkingSet: 0, privateBytes: 0 };

/** Processor and memory use of the client's own process and of all of the engine's. */
export class ProcessMetrics {
  private lastTimes = new Map<number, { cpuTime: number; at: number }>();
  private latest: { at: number; metrics: Promise<ProcessMetric[]> } | undefined;

  /** Calls within `MIN_INTERVAL_MS` share one measurement. */
  read(engine: RunningEngine | null): Promise<ProcessMetric[]> {
    const now = performance.now();
    if (!this.latest || now - this.latest.at > MIN_INTERVAL_MS)
      this.latest = { at: now, metrics: this.measure(engine) };
    return this.latest.metrics;
  }

  private async measure(engine: RunningEngine | null): Promise<ProcessMetric[]> {
    const processes = [ownCpuTime(), ...(engine ? await engineCpuTimes(engine) : [])];
    const now = performance.now();
    const memory = await readMemory(processes.map(({ pid }) => pid));
    const metrics = processes.map(({ pid, type, cpuTime }) => {
      const last = this.lastTimes.get(pid);
      const cpu = last ? (100 * 1000 * Math.max(0, cpuTime - last.cpuTime)) / (now - last.at) : 0;
      return { pid, type, cpu, ...(memory.get(pid) ?? NO_MEMORY) };
    });
    this.lastTimes = new Map(processes.map(({ pid, cpuTime }) => [pid, { cpuTime, at: now }]));
    return metrics;
  }
}

function ownCpuTime(): CpuTime {
  const { user, system } = process.cpuUsage();
  return { pid: process.pid, type: 'Main', cpuTime: (user + system) / 1e6 };
}

async function engineCpuTimes(engine: RunningEngine): Promise<CpuTime[]> {
  const { processInfo } = await engine.browser.send('SystemInfo.getProcessInfo');
  return processInfo.map((info: { id: number; type: string; cpuTime: number }) => ({
    pid: info.id,
    type: info.type,
    cpuTime: info.cpuTime,
  }));
}

async function readMemory(pids: number[]): Promise<Map<number, Memory>> {
  try {
    if (process.platform === 'linux') return new Map(await Promise.all(pids.map(linuxMemory)));
    return process.platform === 'win32' ? new Map(pids.map(windowsMemory)) : await macMemory(pids);
  } catch (error) {
    console.warn('the memory use of the processes is unknown:', error);
    return new Map();
  }
}

async function linuxMemory(pid: number): Promise<[number, Memory]> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '');
  const field = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(status)?.[1] ?? 0);
  return [
    pid,
    { workingSet: field('VmRSS'), peakWorkingSet: field('VmHWM'), privateBytes: field('RssAnon') },
  ];
}

function windowsMemory(pid: number): [number, Memory] {
  const [QUERY_LIMITED_INFORMATION, SIZE] = [0x1000, 72];
  const counters = { WorkingSetSize: 0, PeakWorkingSetSize: 0, PagefileUsage: 0 };
  const handle = openProcess(QUERY_LIMITED_INFORMATION, 0, pid);
  if (handle) {
    getProcessMemory(handle, counters, SIZE);
    closeHandle(handle);
  }
  const kilobytes = (bytes: number) => Math.round(bytes / 1024);
  return [
    pid,
    {
      workingSet: kilobytes(counters.WorkingSetSize),
      peakWorkingSet: kilobytes(counters.PeakWorkingSetSize),
      privateBytes: kilobytes(counters.PagefileUsage),
    },
  ];
}

async function macMemory(pids: number[]): Promise<Map<number, Memory>> {
  const { stdout } = await run('ps', ['-o', 'pid=,rss=', '-p', pids.join(',')]);
  const rows = stdout
    .trim()
    .split('\n')
    .map(line => line.trim().split(/\s+/).map(Number));
  return new Map(
    rows.map(([pid = 0, rss = 0]) => [pid, { workingSet: rss, peakWorkingSet: rss, privateBytes: rss }]),
  );
}
