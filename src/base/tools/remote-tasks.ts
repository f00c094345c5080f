/** Runs tasks in another process or thread. */
import type { ChildProcess } from 'node:child_process';
import { messageOf } from './failures';

/**
 * A connection to another process or thread. Threads and their ports have this form. The function below gives it to
 * processes.
 */
export interface Connection {
  postMessage(message: unknown): void;
  // biome-ignore lint/suspicious/noExplicitAny: only the two ends know what they send.
  on(event: 'message', listener: (message: any) => void): unknown;
}

/** The connection to a child process, or from one to its parent. Messages to a process that has ended are lost. */
export const connectionTo = (otherEnd: ChildProcess | NodeJS.Process): Connection => ({
  postMessage: message =>
    otherEnd.connected && otherEnd.send?.(message as object, undefined, undefined, () => {}),
  on: (event, listener) => (otherEnd as ChildProcess).on(event, listener),
});

export interface TaskContext<Report = unknown> {
  /** Sends the caller a report while the task is still running. */
  report(value: Report): void;
  signal: AbortSignal;
}

// biome-ignore lint/suspicious/noExplicitAny: each table has its own arguments, reports and answers.
export type TaskTable = Record<string, (request: any, context: TaskContext<any>) => unknown>;

type RequestOf<Task extends TaskTable[string]> = Parameters<Task>[0];
type ReportOf<Task extends TaskTable[string]> = Parameters<Task>[1] extends TaskContext<infer R> ? R : never;

type Command = { id: number; taskName: string; request: unknown } | { id: number; stop: true };
type Reply = { id: number } & ({ report: unknown } | { answer: unknown } | { failure: Failure });
type Failure = { message: string; [fact: string]: unknown };

interface PendingTask {
  report(value: unknown): void;
  resolve(answer: unknown): void;
  reject(error: Error): void;
}

export class RemoteTasks<Tasks extends TaskTable> {
  private lastId = 0;
  private readonly pendingTasks = new Map<number, PendingTask>();

  constructor(private readonly connection: Connection) {
    connection.on('message', (reply: Reply) => this.handleReply(reply));
  }

  get isIdle(): boolean {
    return this.pendingTasks.size === 0;
  }

  /** Runs a task at the other end. If it fails, the error arrives with its own fields, but not with its class. */
  async run<Name extends keyof Tasks & string>(
    taskName: Name,
    request: RequestOf<Tasks[Name]>,
    context: Partial<TaskContext<ReportOf<Tasks[Name]>>> = {},
  ): Promise<Awaited<ReturnType<Tasks[Name]>>> {
    const id = ++this.lastId;
    const stop = () => this.connection.postMessage({ id, stop: true } satisfies Command);
    try {
      return (await new Promise((resolve, reject) => {
        this.pendingTasks.set(id, { resolve, reject, report: value => context.report?.(value as never) });
        this.connection.postMessage({ id, taskName, request } satisfies Command);
        if (context.signal?.aborted) stop();
        else context.signal?.addEventListener('abort', stop);
      })) as Awaited<ReturnType<Tasks[Name]>>;
    } finally {
      this.pendingTasks.delete(id);
      context.signal?.removeEventListener('abort', stop);
    }
  }

  /** Rejects all running tasks, for when the other end has gone. */
  failAll(error: Error): void {
    for (const { reject } of [...this.pendingTasks.values()]) reject(error);
  }

  private handleReply(reply: Reply): void {
    const pendingTask = this.pendingTasks.get(reply.id);
    if (!pendingTask) return;
    if ('report' in reply) pendingTask.report(reply.report);
    else if ('failure' in reply)
      pendingTask.reject(Object.assign(new Error(reply.failure.message), reply.failure));
    else pendingTask.resolve(reply.answer);
  }
}

/** The other end of `RemoteTasks`: runs the tasks and sends their answers. */
export function serveTasks(connection: Connection, tasks: TaskTable): void {
  const controllers = new Map<number, AbortController>();
  connection.on('message', async (command: Command) => {
    if ('stop' in command) return controllers.get(command.id)?.abort();
    const { id, taskName, request } = command;
    const controller = new AbortController();
    controllers.set(id, controller);
    const report = (value: unknown) => connection.postMessage({ id, report: value } satisfies Reply);
    try {
      const answer = await tasks[taskName]!(request, { report, signal: controller.signal });
      connection.postMessage({ id, answer } satisfies Reply);
    } catch (error) {
      connection.postMessage({
        id,
        failure: { ...(error as object), message: messageOf(error) },
      } satisfies Reply);
    } finally {
      controllers.delete(id);
    }
  });
}
