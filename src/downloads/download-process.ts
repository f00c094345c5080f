import type { ChildProcess } from 'node:child_process';
import { lineOf, RemoteTasks, type TaskHelp } from '../base/tools/remote-tasks';
import type { HeavyTasks } from './child';

/** The process costs memory, so it ends when it has had nothing to do for this long. */
const IDLE = 30_000;

interface Running {
  child: ChildProcess;
  tasks: RemoteTasks<HeavyTasks>;
}

/** Runs the tasks of `child.ts` in a process that exists only while it is needed. */
export class DownloadProcess {
  private running: Running | undefined;
  private idle: NodeJS.Timeout | undefined;

  constructor(private readonly start: () => ChildProcess) {}

  /** Fails when the process dies; the next task has a new one. */
  async run<Name extends keyof HeavyTasks>(
    task: Name,
    request: Parameters<HeavyTasks[Name]>[0],
    help?: Partial<TaskHelp<never>>,
  ): Promise<Awaited<ReturnType<HeavyTasks[Name]>>> {
    clearTimeout(this.idle);
    this.running ??= this.open();
    const { tasks } = this.running;
    try {
      return await tasks.run(task, request as never, help as never);
    } finally {
      this.restSoon();
    }
  }

  /** Tasks that end with their process end together, when the next one may be at work already. */
  private restSoon(): void {
    clearTimeout(this.idle);
    if (this.running?.tasks.isIdle) this.idle = setTimeout(() => this.end(), IDLE).unref();
  }

  end(): void {
    clearTimeout(this.idle);
    this.running?.child.kill();
    this.running = undefined;
  }

  private open(): Running {
    const child = this.start();
    const tasks = new RemoteTasks<HeavyTasks>(lineOf(child));
    const running = { child, tasks };
    const hasGone = (reason: string) => {
      if (this.running === running) this.running = undefined;
      tasks.failAll(new Error(`the download process has ended (${reason})`));
    };
    child.once('error', error => hasGone(error.message));
    child.once('exit', code => hasGone(String(code)));
    return running;
  }
}
