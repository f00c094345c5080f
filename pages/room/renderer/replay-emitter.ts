export type Listener = (...args: never[]) => void;
type AnyListener = (this: unknown, ...args: unknown[]) => void;

/**
 * An event emitter that replays events: if an event had no listeners, those that are added later are called with it. A
 * canvas may fail before anyone listens.
 */
export class ReplayEmitter {
  protected readonly events = new Map<string, Listener[]>();
  private readonly missedEvents = new Map<string, { params: unknown[] }>();
  protected readonly context: unknown = undefined;

  get eventNames(): string[] {
    return [...this.events.keys()];
  }

  /** Without a name it calls the listeners of all events. */
  emit(name?: string, ...args: unknown[]): this {
    const listeners = name === undefined ? [...this.events.values()].flat() : (this.events.get(name) ?? []);
    if (name !== undefined && listeners.length === 0) this.missedEvents.set(name, { params: args });
    for (const listener of [...listeners]) (listener as AnyListener).apply(this.context, args);
    return this;
  }

  on(name: string, listener: Listener, context: unknown = this.context): this {
    if (!name || !listener) return this;
    this.events.set(name, [...(this.events.get(name) ?? []), listener]);
    const missedEvent = this.missedEvents.get(name);
    if (missedEvent) (listener as AnyListener).apply(context, missedEvent.params);
    return this;
  }

  /** Removes a listener; if it was added twice, only the later one. */
  off(name?: string, listener?: Listener): this {
    if (name === undefined) this.events.clear();
    else if (!listener) this.events.set(name, []);
    else {
      const listeners = this.events.get(name) ?? [];
      const removedIndex = listeners.findLastIndex(
        added => added === listener || onceListeners.get(added) === listener,
      );
      this.events.set(
        name,
        listeners.filter((_, index) => index !== removedIndex),
      );
    }
    return this;
  }

  once(name: string, listener: Listener): this {
    const wrapper = (...args: unknown[]) => {
      this.off(name, wrapper);
      (listener as AnyListener)(...args);
    };
    onceListeners.set(wrapper, listener);
    return this.on(name, wrapper);
  }
}

/** Maps each wrapper that `once` has made to the caller's listener. */
const onceListeners = new WeakMap<Listener, Listener>();
