import type { ChildProcess } from 'node:child_process';
import type { Worker } from 'node:worker_threads';
import { lineOf, RemoteTasks, type TaskHelp, type TaskTable } from './remote-tasks';

/** Milliseconds without a task after which a worker is ended, because it costs memory. */
const IDLE = 30_000;

type Asked<Task extends TaskTable[string]> =
  Parameters<Task> extends []
    ? []
    : [request: Parameters<Task>[0], help?: Partial<TaskHelp<ReportOf<Parameters<Task>[1]>>>];
type ReportOf<Help> = Help extends TaskHelp<infer Report> ? Report : never;

interface Running<Tasks extends TaskTable> {
  worker: ChildProcess | Worker;
  tasks: RemoteTasks<Tasks>;
}

/** Runs tasks in a process or a thread that exists only while it is needed. */
export class TaskWorker<Tasks extends TaskTable> {
  private running: Running<Tasks> | undefined;
  private idle: NodeJS.Timeout | undefined;

  constructor(private readonly start: () => ChildProcess | Worker) {}

  /** Fails when the worker dies; the next task starts a new one. */
  async run<Name extends keyof Tasks & string>(
    task: Name,
    ...[request, help]: Asked<Tasks[Name]>
  ): Promise<Awaited<ReturnType<Tasks[Name]>>> {
    clearTimeout(this.idle);
    this.running ??= this.open();
    const { tasks } = this.running;
    try {
      return await tasks.run(task, request as never, help as never);
    } finally {
      this.restSoon();
    }
  }

  /** Starts the worker before its first task, because a start can take longer than the task. */
  prepare(): void {
    this.running ??= this.open();
    this.restSoon();
  }

  /** Ends the worker. Tasks that are still running fail. */
  end(): void {
    clearTimeout(this.idle);
    const { worker } = this.running ?? {};
    this.running = undefined;
    if (!worker) return;
    if ('terminate' in worker) void worker.terminate();
    else worker.kill();
  }

  /**
   * Ends the worker after a while, if it is idle. Tasks of a worker that has died call this too, when the next worker
   * may already be busy.
   */
  private restSoon(): void {
    clearTimeout(this.idle);
    if (this.running?.tasks.isIdle) this.idle = setTimeout(() => this.end(), IDLE).unref();
  }

  private open(): Running<Tasks> {
    const worker = this.start();
    const tasks = new RemoteTasks<Tasks>('terminate' in worker ? worker : lineOf(worker));
    const running = { worker, tasks };
    const hasGone = (reason: string) => {
      if (this.running === running) this.running = undefined;
      tasks.failAll(new Error(`the worker has ended (${reason})`));
    };
    worker.once('error', (error: Error) => hasGone(error.message));
    worker.once('exit', (code: number | null) => hasGone(String(code)));
    return running;
  }
}
