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
  /** Called with the task's id, also after a falsy result. */
  onSuccess?(id: string): void;
  onError?(id: string, error: unknown): void;
}

interface Job {
  run(): Promise<void>;
  drop(): void;
}

const TASK_LIMIT_MS = 30_000;
/** Without `autostart`, tasks wait for a call of `start`. */
const DEFAULT_CONFIG = { concurrency: 1, timeout: TASK_LIMIT_MS, autostart: true };

/** Runs tasks one after the other, and remembers for each kind of task how the last one has ended. */
export class DispatchQueueManager {
  private readonly config: typeof DEFAULT_CONFIG;
  private waitingJobs: Job[] = [];
  private runningJobs = new Set<Job>();
  private readonly statuses = new Map<string, BusinessTaskStatus>();
  /** Ids of the tasks that have not ended. */
  private readonly pendingIds = new Set<string>();
  private readonly counts = { totalTasks: 0, completedTasks: 0, failedTasks: 0 };
  private readonly executionTimes: number[] = [];

  constructor(config: Partial<typeof DEFAULT_CONFIG> = {}) {
    this.config = { ...DEFAULT_CONFIG, ...config };
  }

  /** Settles as the task does, with false when the task is dropped before it has begun. */
  addTask<Result>(task: BusinessTask<Result>): Promise<Result | false> {
    const id = `${task.type}_${Date.now()}_${Math.random().toString(36).slice(2, 8)}`;
    BeforeClassLog.debug(`Queue task addTask: ${id}`);
    this.counts.totalTasks++;
    this.pendingIds.add(id);
    return new Promise((resolve, reject) => {
      const run = () => this.execute(task, id).then(resolve, reject);
      this.waitingJobs.push({ run, drop: () => resolve(false) });
      if (this.config.autostart) this.start();
    });
  }

  /** How many tasks run or wait. Tasks that are late, or that began before `clear`, don't count. */
  getQueueLength(): number {
    return this.waitingJobs.length + this.runningJobs.size;
  }

  /** How many tasks there were in the life of this queue, and how long they took in milliseconds. */
  get stats() {
    const { counts, pendingIds, executionTimes } = this;
    const totalExecutionTime = executionTimes.reduce((total, time) => total + time, 0);
    const averageExecutionTime = totalExecutionTime / (executionTimes.length || 1);
    return {
      ...counts,
      pendingTasks: pendingIds.size,
      totalExecutionTime,
      averageExecutionTime,
      executionTimes,
    };
  }

  /** Drops the tasks that wait; the one that runs goes on to its end. */
  clear(): void {
    const droppedJobs = this.waitingJobs;
    this.waitingJobs = [];
    this.runningJobs = new Set();
    this.statuses.clear();
    this.pendingIds.clear();
    for (const job of droppedJobs) job.drop();
    BeforeClassLog.debug('Queue and all states cleared completely');
  }

  setBusinessTaskStatus(type: string, status: BusinessTaskStatus): void {
    this.statuses.set(type, status);
    BeforeClassLog.debug(`Business task status updated: ${type} -> ${status}`);
  }

  hasFailedBusinessTasks(): boolean {
    return this.getFailedBusinessTasks().length > 0;
  }

  getFailedBusinessTasks(): string[] {
    return [...this.statuses]
      .filter(([, status]) => status === BusinessTaskStatus.FAILED)
      .map(([type]) => type);
  }

  /** Starts as many tasks as may run at once. The others follow as these end. */
  start(): void {
    while (this.runningJobs.size < this.config.concurrency) {
      const job = this.waitingJobs.shift();
      if (!job) return;
      this.run(job);
    }
  }

  private run(job: Job): void {
    // The set of this task. After `clear`, `this.runningJobs` is a new set, for later tasks.
    const { runningJobs } = this;
    runningJobs.add(job);
    const startNext = () => {
      if (runningJobs.delete(job)) this.start();
    };
    const timer = setTimeout(() => {
      BeforeClassLog.error('Queue task timed out');
      startNext();
    }, this.config.timeout);
    void job.run().finally(() => {
      clearTimeout(timer);
      startNext();
    });
  }

  private async execute<Result>(task: BusinessTask<Result>, id: string): Promise<Result> {
    const { type, onSuccess, onError } = task;
    const startedAt = Date.now();
    const recordEnd = (counter: 'completedTasks' | 'failedTasks', status: BusinessTaskStatus) => {
      this.executionTimes.push(Date.now() - startedAt);
      this.counts[counter]++;
      this.pendingIds.delete(id);
      this.setBusinessTaskStatus(type, status);
    };
    this.setBusinessTaskStatus(type, BusinessTaskStatus.RUNNING);
    let result: Result;
    try {
      result = await task.execute();
    } catch (error) {
      recordEnd('failedTasks', BusinessTaskStatus.FAILED);
      BeforeClassLog.error(`Task Error [${type}](${id}): ${messageOf(error)}`);
      callListener(onError, id, error);
      throw error;
    }
    recordEnd('completedTasks', result ? BusinessTaskStatus.SUCCESS : BusinessTaskStatus.FAILED);
    callListener(onSuccess, id);
    return result;
  }
}

/** A listener that fails must not change what becomes of the task. */
function callListener<Args extends unknown[]>(
  listener: ((...args: Args) => void) | undefined,
  ...args: Args
): void {
  try {
    listener?.(...args);
  } catch (error) {
    BeforeClassLog.error('Queue task listener failed', messageOf(error));
  }
}
