/** Runs work with the same key one after the other, in the order of the calls. A failure doesn't affect the next one. */
export class KeyedQueue {
  private readonly lastTurns = new Map<string, Promise<unknown>>();

  async run<T>(key: string, work: () => Promise<T>): Promise<T> {
    const previousTurn = this.lastTurns.get(key) ?? Promise.resolve();
    const whenDone = previousTurn.catch(() => {}).then(work);
    this.lastTurns.set(key, whenDone);
    try {
      return await whenDone;
    } finally {
      if (this.lastTurns.get(key) === whenDone) this.lastTurns.delete(key);
    }
  }
}
