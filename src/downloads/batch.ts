import { asyncPool } from '../base/tools/tasks';

/** Nothing when the job was stopped. */
export type Outcome<Result, Failure> = { result: Result } | { failure: Failure } | undefined;

/** The work for one entry of a list. */
export interface Job<Result, Failure> {
  /** Never rejects. */
  start(): Promise<Outcome<Result, Failure>>;
  stop(): void;
}

/** Works through one list, a few entries at a time. Once it is stopped, it reports no more outcomes. */
export class Batch<Entry, Result, Failure> {
  isStopped = false;
  private readonly runningJobs = new Set<Job<Result, Failure>>();

  constructor(
    private readonly list: readonly Entry[],
    private readonly createJob: (entry: Entry) => Job<Result, Failure>,
    private readonly onOutcome: (outcome: { result: Result } | { failure: Failure }, entry: Entry) => void,
  ) {}

  /** Settles when every entry has ended or failed, or the batch was stopped. */
  async start(parallel: number): Promise<void> {
    await asyncPool(parallel, this.list, entry => this.runJob(entry));
  }

  stop(): void {
    this.isStopped = true;
    for (const job of this.runningJobs) job.stop();
  }

  private async runJob(entry: Entry): Promise<void> {
    if (this.isStopped) return;
    const job = this.createJob(entry);
    this.runningJobs.add(job);
    const outcome = await job.start();
    this.runningJobs.delete(job);
    if (outcome && !this.isStopped) this.onOutcome(outcome, entry);
  }
}
