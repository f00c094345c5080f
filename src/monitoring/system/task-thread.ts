import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { PROJECT_PATH } from '../../config';
import type { Tasks } from '../child';

type Task = keyof Tasks;

export interface Question {
  id: number;
  task: Task;
  args: unknown[];
}
export type Answer = { id: number; value: unknown } | { id: number; error: string };

interface Waiting {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/** The thread costs memory, so it ends when it has had nothing to do for this long. */
const IDLE = 20_000;

/** Runs the tasks of `child.ts`, in a thread that exists only while it is needed. */
export class TaskThread {
  private thread: Worker | undefined;
  private idle: NodeJS.Timeout | undefined;
  private lastId = 0;
  private readonly waiting = new Map<number, Waiting>();

  constructor(private readonly program: string) {}

  run<T extends Task>(task: T, ...args: Parameters<Tasks[T]>): ReturnType<Tasks[T]> {
    clearTimeout(this.idle);
    const id = ++this.lastId;
    const answered = new Promise<unknown>((resolve, reject) => this.waiting.set(id, { resolve, reject }));
    this.thread ??= this.start();
    this.thread.postMessage({ id, task, args } satisfies Question);
    return answered as ReturnType<Tasks[T]>;
  }

  /** Tasks that are still under way fail. */
  end(error = new Error('the task thread has ended')): void {
    clearTimeout(this.idle);
    void this.thread?.terminate();
    this.thread = undefined;
    for (const { reject } of this.waiting.values()) reject(error);
    this.waiting.clear();
  }

  private start(): Worker {
    const thread = new Worker(this.program, { execArgv: [] });
    thread.unref();
    thread.on('message', (answer: Answer) => this.settle(answer));
    thread.on('error', error => {
      if (thread === this.thread) this.end(error);
    });
    return thread;
  }

  private settle(answer: Answer): void {
    const asked = this.waiting.get(answer.id);
    this.waiting.delete(answer.id);
    if (this.waiting.size === 0) this.idle = setTimeout(() => this.end(), IDLE).unref();
    if ('error' in answer) asked?.reject(new Error(answer.error));
    else asked?.resolve(answer.value);
  }
}

export const taskThread = new TaskThread(join(PROJECT_PATH, 'child/monitoring.js'));
