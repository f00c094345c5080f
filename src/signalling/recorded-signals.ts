import { readFileSync } from 'node:fs';
import { LocalSignalLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { isObject } from '../base/tools/type-guards';
import type { ClassSignal } from '../vocabulary';
import { parseJson } from '../vocabulary/parse-json';
import { isHarmful } from './frames';

/** What a store is keyed by: the moment of a signal, or the interaction that it belongs to. */
export const SignalStoreDataMode = { time: 'time', interactID: 'interactID' } as const;
export type SignalStoreDataMode = keyof typeof SignalStoreDataMode;

export interface RecordedSignal {
  startTime: number;
  data: ClassSignal;
}

/** `signal_type` of a line with several signals of one moment. */
const SIGNAL_LIST = 1;

/**
 * A line of the versions 2 to 4. The list is for AI classes, whose page chooses among its questions. A store that is
 * keyed by time leaves it out.
 */
interface RecordedLine {
  time_produce: number;
  signal_type?: number;
  signal_data?: ClassSignal;
  signal_list?: ClassSignal[];
}

const FIRST_VERSION = 1;
const LAST_VERSION = 4;

/** The signals of a recorded lesson, in the order of its file. */
export class SignalStore {
  private readonly signals = new Map<number | string, RecordedSignal>();
  private version = FIRST_VERSION;

  constructor(
    filePath: string,
    private readonly dataMode: SignalStoreDataMode = 'time',
  ) {
    try {
      this.read(readFileSync(filePath, 'utf8').trim().split('\n'));
    } catch (error) {
      LocalSignalLog.error('解析本地信令出错 :', messageOf(error));
    }
  }

  /** From `start`, up to but without `end`. */
  getSignalsByTimeRange(start: number, end: number): ClassSignal[] {
    return this.getAllSignals()
      .filter(({ startTime }) => startTime >= start && startTime < end)
      .map(({ data }) => data);
  }

  getAllSignals(): RecordedSignal[] {
    return [...this.signals.values()];
  }

  getSignalByInteractID(interactID: number | string): ClassSignal | null | undefined {
    return this.dataMode === 'interactID' ? this.signals.get(Number(interactID))?.data : null;
  }

  /** The signals in the form that pages expect for the version of the file. */
  getAllOriginSignals(): unknown[] {
    const allSignals = this.getAllSignals();
    if (this.version > 2) return allSignals.map(({ data }) => data);
    if (this.version < 2) return allSignals;
    return allSignals.map(({ startTime, data }) => ({ time_produce: startTime, signal_data: data }));
  }

  private read([firstLine = '', ...otherLines]: string[]): void {
    const version = readVersion(firstLine);
    if (version === undefined) LocalSignalLog.info('本地信令版本解析失败，使用默认版本', firstLine);
    this.version = version || FIRST_VERSION;
    if (this.version < FIRST_VERSION || this.version > LAST_VERSION) return;
    for (const line of version === undefined ? [firstLine, ...otherLines] : otherLines) this.readLine(line);
  }

  /** Skips a line that can't be parsed, so that the rest of the lesson can still be played. */
  private readLine(line: string): void {
    try {
      if (this.version === FIRST_VERSION) this.readFirstVersionLine(line);
      else this.addRecordedLine(parseHarmless(line));
    } catch (error) {
      LocalSignalLog.error('解析本地信令出错 :', messageOf(error));
    }
  }

  /** A time, a blank, and the signal. */
  private readFirstVersionLine(line: string): void {
    const [, time, signalJson] = line.match(/^(\d+)\s(\{.*)$/s) ?? [];
    if (!signalJson) throw new Error(`no signal in "${line}"`);
    this.addByTime(Number(time), parseHarmless(signalJson));
  }

  private addRecordedLine({ time_produce, signal_type, signal_data, signal_list = [] }: RecordedLine): void {
    if (this.dataMode === 'time' || this.version === 2) {
      if (signal_data) this.addByTime(time_produce, signal_data);
      return;
    }
    for (const signal of signal_data && signal_type !== SIGNAL_LIST ? [signal_data] : signal_list) {
      const interactId = isObject(signal.data) ? Number(signal.data.interactId) : 0;
      if (interactId) this.signals.set(interactId, { startTime: interactId, data: signal });
      else LocalSignalLog.info(`v${this.version} 信令数据中没有interact_id字段`, signal);
    }
  }

  /** Keeps different signals of the same moment. A repeated signal replaces the first. */
  private addByTime(startTime: number, data: ClassSignal): void {
    this.signals.set(`${startTime}_${data.sig_uid}`, { startTime, data });
  }
}

/** Parses what was recorded. A class may have recorded anything that its students sent. */
function parseHarmless<Value>(text: string): Value {
  const value = JSON.parse(text);
  if (isHarmful(value)) throw new Error('it would do harm');
  return value;
}

/** Nothing when the line is no header. */
function readVersion(line: string): number | undefined {
  const header = parseJson<unknown>(line, undefined);
  return isObject(header) ? Number(header.version) || FIRST_VERSION : undefined;
}
