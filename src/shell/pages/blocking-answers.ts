import type { ReservedAnswer } from '../network/page-finder';

const WAIT_FOR_QUESTION = 10_000;

interface Slot {
  promise: Promise<ReservedAnswer>;
  settle: (answer: ReservedAnswer) => void;
}

/**
 * A page that needs an answer in the same line asks through its port and then waits in a blocking request that names
 * the question. The two arrive here in either order.
 */
export class BlockingAnswers {
  private readonly slots = new Map<string, Slot>();

  settle(key: string, answer: ReservedAnswer): void {
    this.slot(key).settle(answer);
  }

  async take(key: string): Promise<ReservedAnswer> {
    const { promise } = this.slot(key);
    try {
      return await promise;
    } finally {
      this.slots.delete(key);
    }
  }

  private slot(key: string): Slot {
    const known = this.slots.get(key);
    if (known) return known;
    const { promise, resolve } = withResolver<ReservedAnswer>();
    const limit = setTimeout(() => {
      resolve({ status: 504, body: 'the question never arrived' });
      this.slots.delete(key);
    }, WAIT_FOR_QUESTION);
    limit.unref();
    const settle = (answer: ReservedAnswer) => {
      clearTimeout(limit);
      resolve(answer);
    };
    const slot = { promise, settle };
    this.slots.set(key, slot);
    return slot;
  }
}

function withResolver<T>(): { promise: Promise<T>; resolve: (value: T) => void } {
  let resolve: (value: T) => void = () => {};
  const promise = new Promise<T>(done => {
    resolve = done;
  });
  return { promise, resolve };
}
