/** Runs work over the items, at most `limit` at a time; results keep the items' order. */
export async function asyncPool<Item, Result>(
  limit: number,
  items: readonly Item[],
  work: (item: Item, items: readonly Item[], position: number) => Result | Promise<Result>,
): Promise<Result[]> {
  const results: Promise<Result>[] = [];
  const running = new Set<Promise<unknown>>();
  for (const [index, item] of items.entries()) {
    const result = Promise.resolve().then(() => work(item, items, index + 1));
    results.push(result);
    if (limit > items.length) continue;
    const done: Promise<unknown> = result.then(() => running.delete(done));
    // The caller hears of a failure through `results`. Here it would be an unhandled rejection as well.
    done.catch(() => {});
    running.add(done);
    if (running.size >= limit) await Promise.race(running);
  }
  return Promise.all(results);
}

type ContainerStep = (bail: (error: unknown) => void) => boolean | Promise<boolean>;

/**
 * Repeats a step until it returns true, gives up or has had all its attempts. The result is true in any case: callers
 * learn by other means how it went.
 */
export async function handleRetryContainer(task: ContainerStep, maxReTry = 3): Promise<true> {
  let reason: unknown = new Error('max retry done');
  let givenUp = false;
  const bail = (error: unknown) => {
    givenUp = true;
    reason = error;
  };
  for (let attempt = 0; attempt < maxReTry && !givenUp; attempt++) {
    try {
      if (await task(bail)) return true;
    } catch {
      // Counts as a failed attempt.
    }
  }
  console.error('retry error', reason);
  return true;
}

/** Ids of one prefix and a rising number, from 1. */
export class IDGenerator {
  private last = 0;

  constructor(private readonly prefix: string) {}

  getNewId(): string {
    return `${this.prefix}${++this.last}`;
  }

  setId(last: number): void {
    this.last = last;
  }
}

export const sleep = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms));
