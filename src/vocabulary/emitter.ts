/**
 * The emitter of the client, its pages and what ships inside pages of the service. It stands here since all of them may
 * import this folder. Only `src/base/events/event-bus.ts` differs: there, a listener that throws stops the later ones.
 */

/** Undoes the call that has returned it, such as `on`. Calling it again does nothing. */
export type Unsubscribe = () => void;

type Listener<Args extends unknown[]> = (...args: Args) => void;

interface Entry {
  listener: Listener<unknown[]>;
  isOnce: boolean;
  /** Set on removal, so that an `emit` that is already running skips the listener. */
  isRemoved?: boolean;
}

/**
 * Typed events: `E` maps each event name to the list of its arguments.
 * Listeners run in the order they were added; one that throws is reported and does not stop the others.
 */
export class Events<E extends { [K in keyof E]: unknown[] }> {
  private readonly entries = new Map<keyof E, Entry[]>();

  on<K extends keyof E>(event: K, listener: Listener<E[K]>): Unsubscribe {
    return this.add(event, { listener: listener as Listener<unknown[]>, isOnce: false });
  }

  once<K extends keyof E>(event: K, listener: Listener<E[K]>): Unsubscribe {
    return this.add(event, { listener: listener as Listener<unknown[]>, isOnce: true });
  }

  /** Without `listener`, removes all listeners of the event. */
  off<K extends keyof E>(event: K, listener?: Listener<E[K]>): void {
    this.remove(event, entry => !listener || entry.listener === listener);
  }

  has(event: keyof E): boolean {
    return this.entries.has(event);
  }

  removeAll(): void {
    for (const event of this.entries.keys()) this.off(event);
  }

  /** Returns whether the event had any listener. */
  emit<K extends keyof E>(event: K, ...args: E[K]): boolean {
    const entries = this.entries.get(event) ?? [];
    for (const entry of entries) {
      if (entry.isRemoved) continue;
      if (entry.isOnce) this.remove(event, other => other === entry);
      try {
        entry.listener(...args);
      } catch (error) {
        console.error(`a listener of "${String(event)}" failed:`, error);
      }
    }
    return entries.length > 0;
  }

  private add(event: keyof E, entry: Entry): Unsubscribe {
    this.entries.set(event, [...(this.entries.get(event) ?? []), entry]);
    return () => this.remove(event, other => other === entry);
  }

  private remove(event: keyof E, isMatch: (entry: Entry) => boolean): void {
    const remaining: Entry[] = [];
    for (const entry of this.entries.get(event) ?? []) {
      if (isMatch(entry)) entry.isRemoved = true;
      else remaining.push(entry);
    }
    if (remaining.length > 0) this.entries.set(event, remaining);
    else this.entries.delete(event);
  }
}
