/** Runs work over the items, at most `limit` at a time; results keep the items' order. */
export async function asyncPool<Item, Result>(
  limit: number,
  items: readonly Item[],
  work: (item: Item, items: readonly Item[], position: number) => Result | Promise<Result>,
): Promise<Result[]> {
  const pendingResults: Promise<Result>[] = [];
  const runningTasks = new Set<Promise<unknown>>();
  for (const [index, item] of items.entries()) {
    const pendingResult = Promise.resolve().then(() => work(item, items, index + 1));
    pendingResults.push(pendingResult);
    if (limit > items.length) continue;
    const runningTask: Promise<unknown> = pendingResult.then(() => runningTasks.delete(runningTask));
    // The caller hears of a failure through `pendingResults`. Here it would be an unhandled rejection as well.
    runningTask.catch(() => {});
    runningTasks.add(runningTask);
    if (runningTasks.size >= limit) await Promise.race(runningTasks);
  }
  return Promise.all(pendingResults);
}

type RetriedStep = (bail: (error: unknown) => void) => boolean | Promise<boolean>;

/**
 * Repeats a step until it returns true, gives up or has had all its attempts. The result is true in any case: callers
 * learn by other means how it went.
 */
export async function handleRetryContainer(task: RetriedStep, maxReTry = 3): Promise<true> {
  let reason: unknown = new Error('max retry done');
  let hasGivenUp = false;
  const giveUp = (error: unknown) => {
    hasGivenUp = true;
    reason = error;
  };
  for (let attempt = 0; attempt < maxReTry && !hasGivenUp; attempt++) {
    try {
      if (await task(giveUp)) return true;
    } catch {
      // Counts as a failed attempt.
    }
  }
  console.error('retry error', reason);
  return true;
}

/** Ids of one prefix and a rising number, from 1. */
export class IDGenerator {
  private lastId = 0;

  constructor(private readonly prefix: string) {}

  getNewId(): string {
    return `${this.prefix}${++this.lastId}`;
  }

  setId(lastId: number): void {
    this.lastId = lastId;
  }
}

export const sleep = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms));
