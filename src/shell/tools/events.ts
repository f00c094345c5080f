/** Removes what the call that returned it added. Calling it again does nothing. */
export type Unsubscribe = () => void;

type Listener<Args extends unknown[]> = (...args: Args) => void;

/**
 * Typed events: `E` maps each event name to the list of its arguments.
 * Listeners run in the order they were added; one that throws is reported and does not stop the others.
 */
export class Events<E extends { [K in keyof E]: unknown[] }> {
  private readonly listeners = new Map<keyof E, Listener<unknown[]>[]>();

  on<K extends keyof E>(event: K, listener: Listener<E[K]>): Unsubscribe {
    const list = this.listeners.get(event) ?? [];
    this.listeners.set(event, [...list, listener as Listener<unknown[]>]);
    return () => this.off(event, listener);
  }

  once<K extends keyof E>(event: K, listener: Listener<E[K]>): Unsubscribe {
    const remove = this.on(event, (...args) => {
      remove();
      listener(...args);
    });
    return remove;
  }

  off<K extends keyof E>(event: K, listener: Listener<E[K]>): void {
    const list = this.listeners.get(event) ?? [];
    const at = list.indexOf(listener as Listener<unknown[]>);
    if (at >= 0) this.listeners.set(event, list.toSpliced(at, 1));
  }

  removeAll(event?: keyof E): void {
    if (event === undefined) this.listeners.clear();
    else this.listeners.delete(event);
  }

  listenerCount(event: keyof E): number {
    return this.listeners.get(event)?.length ?? 0;
  }

  emit<K extends keyof E>(event: K, ...args: E[K]): void {
    for (const listener of this.listeners.get(event) ?? []) {
      try {
        listener(...args);
      } catch (error) {
        console.error(`a listener of "${String(event)}" failed:`, error);
      }
    }
  }
}
