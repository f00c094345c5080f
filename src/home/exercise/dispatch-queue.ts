import { BeforeClassLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import type { ValueOf } from '../../vocabulary/table';

/** How the latest task of a kind is doing. */
export const BusinessTaskStatus = {
  RUNNING: 'running',
  SUCCESS: 'success',
  FAILED: 'failed',
} as const;
export type BusinessTaskStatus = ValueOf<typeof BusinessTaskStatus>;

export interface BusinessTask<Result> {
  type: string;
  /** The caller gets any result, but a falsy one is remembered as a failure. */
  execute(): Promise<Result>;
}

interface Job {
  run(): Promise<void>;
  drop(): void;
}

const DEFAULTS = { concurrency: 1, timeout: 30_000 };

/** Runs tasks one after the other, and remembers for each kind of task how the last one has ended. */
export class DispatchQueueManager {
  private readonly config: typeof DEFAULTS;
  private waiting: Job[] = [];
  private running = new Set<Job>();
  private readonly statuses = new Map<string, BusinessTaskStatus>();

  constructor(config: Partial<typeof DEFAULTS> = {}) {
    this.config = { ...DEFAULTS, ...config };
  }

  /** Settles as the task does, with false when the task is dropped before it has begun. */
  addTask<Result>(task: BusinessTask<Result>): Promise<Result | false> {
    const id = `${task.type}_${Date.now()}_${Math.random().toString(36).slice(2, 8)}`;
    BeforeClassLog.debug(`Queue task addTask: ${id}`);
    return new Promise((resolve, reject) => {
      const run = () => this.execute(task, id).then(resolve, reject);
      this.waiting.push({ run, drop: () => resolve(false) });
      this.startNext();
    });
  }

  /** How many tasks run or wait. Tasks that are late, or that began before `clear`, don't count. */
  getQueueLength(): number {
    return this.waiting.length + this.running.size;
  }

  /** Drops the tasks that wait; the one that runs goes on to its end. */
  clear(): void {
    const dropped = this.waiting;
    this.waiting = [];
    this.running = new Set();
    this.statuses.clear();
    for (const job of dropped) job.drop();
    BeforeClassLog.debug('Queue and all states cleared completely');
  }

  private setBusinessTaskStatus(type: string, status: BusinessTaskStatus): void {
    this.statuses.set(type, status);
    BeforeClassLog.debug(`Business task status updated: ${type} -> ${status}`);
  }

  getFailedBusinessTasks(): string[] {
    return [...this.statuses]
      .filter(([, status]) => status === BusinessTaskStatus.FAILED)
      .map(([type]) => type);
  }

  private startNext(): void {
    if (this.running.size >= this.config.concurrency) return;
    const job = this.waiting.shift();
    if (!job) return;
    // The set of this task. After `clear`, `this.running` is another one, for later tasks.
    const { running } = this;
    running.add(job);
    const makeRoom = () => {
      if (running.delete(job)) this.startNext();
    };
    const timer = setTimeout(() => {
      BeforeClassLog.error('Queue task timed out');
      makeRoom();
    }, this.config.timeout);
    void job.run().finally(() => {
      clearTimeout(timer);
      makeRoom();
    });
  }

  private async execute<Result>({ type, execute }: BusinessTask<Result>, id: string): Promise<Result> {
    this.setBusinessTaskStatus(type, BusinessTaskStatus.RUNNING);
    try {
      const result = await execute();
      this.setBusinessTaskStatus(type, result ? BusinessTaskStatus.SUCCESS : BusinessTaskStatus.FAILED);
      return result;
    } catch (error) {
      this.setBusinessTaskStatus(type, BusinessTaskStatus.FAILED);
      BeforeClassLog.error(`Task Error [${type}](${id}): ${messageOf(error)}`);
      throw error;
    }
  }
}
