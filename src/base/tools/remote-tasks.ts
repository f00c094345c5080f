/** Tasks that run at the other end of a line: in another process, or in a thread. */
import type { ChildProcess } from 'node:child_process';
import { messageOf } from './failures';

/**
 * A connection to another process or thread. Threads and their ports have this form; `lineOf` gives it to processes.
 */
export interface Line {
  postMessage(message: unknown): void;
  // biome-ignore lint/suspicious/noExplicitAny: only the two ends know what they send.
  on(event: 'message', listener: (message: any) => void): unknown;
}

/** The line to a child process, or from one to its parent. What is sent when the other end has gone is lost. */
export const lineOf = (end: ChildProcess | NodeJS.Process): Line => ({
  postMessage: message => end.connected && end.send?.(message as object, undefined, undefined, () => {}),
  on: (event, listener) => (end as ChildProcess).on(event, listener),
});

export interface TaskHelp<Report = unknown> {
  /** Sends the caller a report while the task is still running. */
  report(value: Report): void;
  signal: AbortSignal;
}

// biome-ignore lint/suspicious/noExplicitAny: each table has its own arguments, reports and answers.
export type TaskTable = Record<string, (request: any, help: TaskHelp<any>) => unknown>;

type RequestOf<Task extends TaskTable[string]> = Parameters<Task>[0];
type ReportOf<Task extends TaskTable[string]> = Parameters<Task>[1] extends TaskHelp<infer R> ? R : never;

type Order = { id: number; task: string; request: unknown } | { id: number; stop: true };
type News = { id: number } & ({ report: unknown } | { answer: unknown } | { failure: Failure });
type Failure = { message: string; [fact: string]: unknown };

interface Waiting {
  report(value: unknown): void;
  resolve(answer: unknown): void;
  reject(error: Error): void;
}

export class RemoteTasks<Tasks extends TaskTable> {
  private lastId = 0;
  private readonly waiting = new Map<number, Waiting>();

  constructor(private readonly line: Line) {
    line.on('message', (news: News) => this.take(news));
  }

  get isIdle(): boolean {
    return this.waiting.size === 0;
  }

  /** Runs a task at the other end. If it fails, the error arrives with its own fields, but not with its class. */
  async run<Name extends keyof Tasks & string>(
    task: Name,
    request: RequestOf<Tasks[Name]>,
    help: Partial<TaskHelp<ReportOf<Tasks[Name]>>> = {},
  ): Promise<Awaited<ReturnType<Tasks[Name]>>> {
    const id = ++this.lastId;
    const stop = () => this.line.postMessage({ id, stop: true } satisfies Order);
    try {
      return (await new Promise((resolve, reject) => {
        this.waiting.set(id, { resolve, reject, report: value => help.report?.(value as never) });
        this.line.postMessage({ id, task, request } satisfies Order);
        if (help.signal?.aborted) stop();
        else help.signal?.addEventListener('abort', stop);
      })) as Awaited<ReturnType<Tasks[Name]>>;
    } finally {
      this.waiting.delete(id);
      help.signal?.removeEventListener('abort', stop);
    }
  }

  /** Rejects all running tasks, for when the other end has gone. */
  failAll(error: Error): void {
    for (const { reject } of [...this.waiting.values()]) reject(error);
  }

  private take(news: News): void {
    const asker = this.waiting.get(news.id);
    if (!asker) return;
    if ('report' in news) asker.report(news.report);
    else if ('failure' in news) asker.reject(Object.assign(new Error(news.failure.message), news.failure));
    else asker.resolve(news.answer);
  }
}

/** The other end of `RemoteTasks`: runs the tasks and sends their answers. */
export function serveTasks(line: Line, tasks: TaskTable): void {
  const running = new Map<number, AbortController>();
  line.on('message', async (order: Order) => {
    if ('stop' in order) return running.get(order.id)?.abort();
    const { id, task, request } = order;
    const stopping = new AbortController();
    running.set(id, stopping);
    const report = (value: unknown) => line.postMessage({ id, report: value } satisfies News);
    try {
      const answer = await tasks[task]!(request, { report, signal: stopping.signal });
      line.postMessage({ id, answer } satisfies News);
    } catch (error) {
      line.postMessage({ id, failure: { ...(error as object), message: messageOf(error) } } satisfies News);
    } finally {
      running.delete(id);
    }
  });
}
