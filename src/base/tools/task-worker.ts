import type { ChildProcess } from 'node:child_process';
import type { Worker } from 'node:worker_threads';
import { connectionTo, RemoteTasks, type TaskContext, type TaskTable } from './remote-tasks';

/** A worker without a task for this long is ended, because it costs memory. */
const IDLE_LIMIT_MS = 30_000;

type TaskArguments<Task extends TaskTable[string]> =
  Parameters<Task> extends []
    ? []
    : [request: Parameters<Task>[0], context?: Partial<TaskContext<ReportOf<Parameters<Task>[1]>>>];
type ReportOf<Context> = Context extends TaskContext<infer Report> ? Report : never;

interface RunningWorker<Tasks extends TaskTable> {
  worker: ChildProcess | Worker;
  tasks: RemoteTasks<Tasks>;
}

/** Runs tasks in a process or a thread that exists only while it is needed. */
export class TaskWorker<Tasks extends TaskTable> {
  private runningWorker: RunningWorker<Tasks> | undefined;
  private idleTimer: NodeJS.Timeout | undefined;

  constructor(private readonly createWorker: () => ChildProcess | Worker) {}

  /** Fails when the worker dies; the next task starts a new one. */
  async run<Name extends keyof Tasks & string>(
    taskName: Name,
    ...[request, context]: TaskArguments<Tasks[Name]>
  ): Promise<Awaited<ReturnType<Tasks[Name]>>> {
    clearTimeout(this.idleTimer);
    this.runningWorker ??= this.startWorker();
    const { tasks } = this.runningWorker;
    try {
      return await tasks.run(taskName, request as never, context as never);
    } finally {
      this.endWhenIdle();
    }
  }

  /** Starts the worker before its first task, because a start can take longer than the task. */
  prepare(): void {
    this.runningWorker ??= this.startWorker();
    this.endWhenIdle();
  }

  /** Ends the worker. Tasks that are still running fail. */
  end(): void {
    clearTimeout(this.idleTimer);
    const { worker } = this.runningWorker ?? {};
    this.runningWorker = undefined;
    if (!worker) return;
    if ('terminate' in worker) void worker.terminate();
    else worker.kill();
  }

  /**
   * Ends the worker after a while if it is idle. When a worker dies, its tasks also call this, and the next worker may
   * already be busy.
   */
  private endWhenIdle(): void {
    clearTimeout(this.idleTimer);
    if (this.runningWorker?.tasks.isIdle)
      this.idleTimer = setTimeout(() => this.end(), IDLE_LIMIT_MS).unref();
  }

  private startWorker(): RunningWorker<Tasks> {
    const worker = this.createWorker();
    const tasks = new RemoteTasks<Tasks>('terminate' in worker ? worker : connectionTo(worker));
    const runningWorker = { worker, tasks };
    const handleEnd = (reason: string) => {
      if (this.runningWorker === runningWorker) this.runningWorker = undefined;
      tasks.failAll(new Error(`the worker has ended (${reason})`));
    };
    worker.once('error', (error: Error) => handleEnd(error.message));
    worker.once('exit', (code: number | null) => handleEnd(String(code)));
    return runningWorker;
  }
}
