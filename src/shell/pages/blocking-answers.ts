import type { ReservedAnswer } from '../network/page-finder';

const QUESTION_LIMIT_MS = 10_000;
/** An answer that has not been fetched by then belongs to a page that has gone. */
const FETCH_LIMIT_MS = 60_000;

interface Slot {
  whenAnswered: Promise<ReservedAnswer>;
  timer: NodeJS.Timeout;
  settle: (answer: ReservedAnswer) => void;
}

/**
 * Answers to synchronous calls of pages. The page sends its question through its port, and then waits in a blocking
 * request that names the question. The two arrive here in either order.
 */
export class BlockingAnswers {
  private readonly slots = new Map<string, Slot>();

  settle(key: string, answer: ReservedAnswer): void {
    this.findOrCreateSlot(key).settle(answer);
  }

  async take(key: string): Promise<ReservedAnswer> {
    const slot = this.findOrCreateSlot(key);
    try {
      return await slot.whenAnswered;
    } finally {
      clearTimeout(slot.timer);
      this.slots.delete(key);
    }
  }

  private findOrCreateSlot(key: string): Slot {
    const existingSlot = this.slots.get(key);
    if (existingSlot) return existingSlot;
    const { promise, resolve } = withResolver<ReservedAnswer>();
    const giveUpAfter = (limitMs: number) =>
      setTimeout(() => {
        resolve({ status: 504, body: 'the question never arrived' });
        this.slots.delete(key);
      }, limitMs).unref();
    const slot: Slot = {
      whenAnswered: promise,
      timer: giveUpAfter(QUESTION_LIMIT_MS),
      settle(answer) {
        clearTimeout(slot.timer);
        slot.timer = giveUpAfter(FETCH_LIMIT_MS);
        resolve(answer);
      },
    };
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
