/**
 * Listeners and handlers by participant and event: what both ends of the home window's event centre are made of.
 * Imports nothing that only one of them has.
 */
import { Participant } from '../../vocabulary/contracts/before-class-views';
import { Events } from '../../vocabulary/emitter';

type Names = string | readonly string[];
// biome-ignore lint/suspicious/noExplicitAny: every event has its own arguments
export type NamedListener = (...args: any[]) => unknown;
/** The names may be left out: then the listener is there for everybody's events. */
type Subscription =
  [events: Names, listener?: NamedListener] | [names: Names, events: Names, listener?: NamedListener];

const listOf = (names: Names): readonly string[] => (typeof names === 'string' ? [names] : names);

/** An event that a participant sends to himself has its bare name. */
export const keyOf = (name: string, event: string): string =>
  !name || name === Participant.SELF ? event : `${name}-${event}`;

const failure = (event: string, reason: string) => `Error occurred in handler for '${event}': ${reason}`;
export const noHandler = (event: string): string => failure(event, `No handler registered for '${event}'`);

export class EventsCenter {
  private readonly listeners = new Events<Record<string, unknown[]>>();
  private readonly handlers = new Map<string, NamedListener>();

  on(...subscription: Subscription): this {
    const { keys, run = () => undefined } = read(subscription);
    for (const { key } of keys) this.listeners.on(key, run);
    return this;
  }

  once(...subscription: Subscription): this {
    const { keys, run = () => undefined } = read(subscription);
    for (const { key } of keys) this.listeners.once(key, run);
    return this;
  }

  /** Without a listener all of them go. */
  off(...subscription: Subscription): this {
    const { keys, run } = read(subscription);
    for (const { key } of keys) this.listeners.off(key, run);
    return this;
  }

  /** For those who listen here, under whole keys. */
  emit(keys: Names, ...args: unknown[]): void {
    for (const key of listOf(keys)) this.listeners.emit(key, ...args);
  }

  handle(...subscription: Subscription): this {
    const { keys, run = () => undefined } = read(subscription);
    for (const { key, event } of keys) {
      if (this.handlers.has(key) && this.handlers.has(keyOf(Participant.ALL, event))) {
        throw new Error(failure(event, `Attempted to register a second handler for '${event}'`));
      }
      this.handlers.set(key, run);
    }
    return this;
  }

  handleOnce(...subscription: Subscription): this {
    const { keys, run } = read(subscription);
    for (const { key, name, event } of keys) {
      this.handle(name, event, (...args) => {
        this.handlers.delete(key);
        return run?.(...args);
      });
    }
    return this;
  }

  removeHandler(...subscription: Subscription): this {
    for (const { key } of read(subscription).keys) this.handlers.delete(key);
    return this;
  }

  /** Asks the handlers here, under whole keys; a list of keys gets a list of results. */
  async invoke(keys: Names, ...args: unknown[]): Promise<unknown> {
    const results = await Promise.all(
      listOf(keys).map(async key => {
        const handler = this.handlers.get(key);
        if (!handler) throw { code: 404, message: noHandler(key) };
        return settled(key, handler, args);
      }),
    );
    return typeof keys === 'string' ? results[0] : results;
  }

  /** What this participant's event reaches: those who listen to him, then those who listen to everybody. */
  protected deliver(from: string, event: string, payload: readonly unknown[]): void {
    this.emit([keyOf(from, event), keyOf(Participant.ALL, event)], ...payload);
  }

  protected handlerOf(from: string, event: string): NamedListener | undefined {
    return this.handlers.get(keyOf(from, event)) ?? this.handlers.get(keyOf(Participant.ALL, event));
  }
}

/** A handler that fails answers a record that says so. */
export async function settled(
  event: string,
  handler: NamedListener,
  args: readonly unknown[],
): Promise<unknown> {
  try {
    return await handler(...args);
  } catch (error) {
    return { code: 500, message: failure(event, "Execution exception'"), payload: error };
  }
}

function read([first, second, third]: Subscription) {
  const hasNames = second !== undefined && typeof second !== 'function';
  const given = hasNames ? listOf(first) : [];
  const names = given.length > 0 ? given : [Participant.ALL];
  const events = listOf(hasNames ? second : first);
  const keys = names.flatMap(name => events.map(event => ({ key: keyOf(name, event), name, event })));
  return { keys, run: typeof second === 'function' ? second : third };
}
