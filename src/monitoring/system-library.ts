import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { SystemInfoLog } from '../base/logger';
import { PROJECT_PATH } from '../config';
import type { LibraryQueries } from './child';
import { messageOf } from './values';

type Query = keyof LibraryQueries;
type Value<Q extends Query> = Awaited<ReturnType<LibraryQueries[Q]>>;

export interface LibraryQuestion {
  id: number;
  query: Query;
}
export type LibraryAnswer = { id: number; value: unknown } | { id: number; error: string };

interface Waiting {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/** The thread costs memory, so it ends when nobody has asked for this long. */
const IDLE = 20_000;

/** The system-information library in its own thread, which runs only while it is needed. */
export class SystemLibrary {
  private thread: Worker | undefined;
  private idle: NodeJS.Timeout | undefined;
  private lastId = 0;
  private readonly waiting = new Map<number, Waiting>();

  constructor(private readonly program: string) {}

  ask<Q extends Query>(query: Q): Promise<Value<Q>> {
    const id = ++this.lastId;
    const answered = new Promise<unknown>((resolve, reject) => this.waiting.set(id, { resolve, reject }));
    this.thread ??= this.start();
    this.thread.postMessage({ id, query } satisfies LibraryQuestion);
    this.idle?.refresh();
    return answered as Promise<Value<Q>>;
  }

  /** Questions that are still open fail. */
  end(error = new Error('the system-information thread has ended')): void {
    clearTimeout(this.idle);
    void this.thread?.terminate();
    this.thread = undefined;
    for (const { reject } of this.waiting.values()) reject(error);
    this.waiting.clear();
  }

  private start(): Worker {
    const thread = new Worker(this.program, { execArgv: [] });
    thread.unref();
    thread.on('message', (answer: LibraryAnswer) => this.settle(answer));
    thread.on('error', error => {
      if (thread === this.thread) this.end(error);
    });
    this.idle = setTimeout(() => this.end(), IDLE).unref();
    return thread;
  }

  private settle(answer: LibraryAnswer): void {
    const asked = this.waiting.get(answer.id);
    this.waiting.delete(answer.id);
    if ('error' in answer) asked?.reject(new Error(answer.error));
    else asked?.resolve(answer.value);
    this.idle?.refresh();
  }
}

export const systemLibrary = new SystemLibrary(join(PROJECT_PATH, 'child/monitoring.js'));

/** The work's result, or `otherwise` when it fails or takes longer than `limit` milliseconds. Never rejects. */
export function limited<T, F>(work: Promise<T>, limit: number, otherwise: F): Promise<T | F> {
  return new Promise(resolve => {
    const timer = setTimeout(() => resolve(otherwise), limit);
    work
      .catch(error => {
        SystemInfoLog.error('run fn error: ', messageOf(error));
        return otherwise;
      })
      .then(result => {
        clearTimeout(timer);
        resolve(result);
      });
  });
}

export const TIMEOUT = 'timeout';
export const NO_GRAPHICS = '获取GPU信息失败';

/** The slow queries; a text takes the place of a record that did not come. */
export const slowFacts = {
  device: () => limited(systemLibrary.ask('system'), 15_000, TIMEOUT),
  graphics: () => limited(systemLibrary.ask('graphics'), 10_000, NO_GRAPHICS),
  cores: () => limited(systemLibrary.ask('cpu'), 15_000, undefined),
  disks: () => limited(systemLibrary.ask('diskLayout'), 15_000, undefined),
};
