/**
 * The part that both ends of the home window's event centre, main process and page, have in common: listeners and
 * handlers by participant and event. Imports nothing that only one of the two ends has.
 */
import { Participant } from '../../vocabulary/contracts/before-class-views';
import { Events } from '../../vocabulary/emitter';

type Names = string | readonly string[];
// biome-ignore lint/suspicious/noExplicitAny: every event has its own arguments
export type NamedListener = (...args: any[]) => unknown;
/** Without `participants`, the listener gets the events of all participants. */
type Subscription =
  [events: Names, listener?: NamedListener] | [participants: Names, events: Names, listener?: NamedListener];

const listOf = (names: Names): readonly string[] => (typeof names === 'string' ? [names] : names);

/** Key of a participant's event. An event that a participant sends to itself has its bare name as key. */
export const eventKeyOf = (participant: string, eventName: string): string =>
  !participant || participant === Participant.SELF ? eventName : `${participant}-${eventName}`;

const createFailureMessage = (eventName: string, reason: string) =>
  `Error occurred in handler for '${eventName}': ${reason}`;
export const noHandlerMessage = (eventName: string): string =>
  createFailureMessage(eventName, `No handler registered for '${eventName}'`);

export class EventsCenter {
  private readonly listeners = new Events<Record<string, unknown[]>>();
  private readonly handlers = new Map<string, NamedListener>();

  on(...subscription: Subscription): this {
    const { keys, listener = () => undefined } = parseSubscription(subscription);
    for (const { key } of keys) this.listeners.on(key, listener);
    return this;
  }

  once(...subscription: Subscription): this {
    const { keys, listener = () => undefined } = parseSubscription(subscription);
    for (const { key } of keys) this.listeners.once(key, listener);
    return this;
  }

  /** Without a listener, removes all listeners of the events. */
  off(...subscription: Subscription): this {
    const { keys, listener } = parseSubscription(subscription);
    for (const { key } of keys) this.listeners.off(key, listener);
    return this;
  }

  /** Calls the listeners of this end. The keys are those of `eventKeyOf`. */
  emit(keys: Names, ...args: unknown[]): void {
    for (const key of listOf(keys)) this.listeners.emit(key, ...args);
  }

  handle(...subscription: Subscription): this {
    const { keys, listener: handler = () => undefined } = parseSubscription(subscription);
    for (const { key, event } of keys) {
      if (this.handlers.has(key) && this.handlers.has(eventKeyOf(Participant.ALL, event))) {
        throw new Error(createFailureMessage(event, `Attempted to register a second handler for '${event}'`));
      }
      this.handlers.set(key, handler);
    }
    return this;
  }

  handleOnce(...subscription: Subscription): this {
    const { keys, listener: handler } = parseSubscription(subscription);
    for (const { key, participant, event } of keys) {
      this.handle(participant, event, (...args) => {
        this.handlers.delete(key);
        return handler?.(...args);
      });
    }
    return this;
  }

  removeHandler(...subscription: Subscription): this {
    for (const { key } of parseSubscription(subscription).keys) this.handlers.delete(key);
    return this;
  }

  /** Calls the handlers of this end. The keys are those of `eventKeyOf`; a list of keys returns a list of results. */
  async invoke(keys: Names, ...args: unknown[]): Promise<unknown> {
    const results = await Promise.all(
      listOf(keys).map(async key => {
        const handler = this.handlers.get(key);
        if (!handler) throw { code: 404, message: noHandlerMessage(key) };
        return callHandler(key, handler, args, true);
      }),
    );
    return typeof keys === 'string' ? results[0] : results;
  }

  /** Calls the listeners for this participant's event, then those that listen to all participants. */
  protected deliver(sender: string, eventName: string, payload: readonly unknown[]): void {
    this.emit([eventKeyOf(sender, eventName), eventKeyOf(Participant.ALL, eventName)], ...payload);
  }

  protected handlerOf(sender: string, eventName: string): NamedListener | undefined {
    return (
      this.handlers.get(eventKeyOf(sender, eventName)) ??
      this.handlers.get(eventKeyOf(Participant.ALL, eventName))
    );
  }
}

/**
 * Calls a handler. If it fails, the result is a record that describes the failure. Only `isLocal` adds the error itself,
 * because not every error can be sent to another page.
 */
export async function callHandler(
  eventName: string,
  handler: NamedListener,
  args: readonly unknown[],
  isLocal = false,
): Promise<unknown> {
  try {
    return await handler(...args);
  } catch (error) {
    const record = { code: 500, message: createFailureMessage(eventName, "Execution exception'") };
    return isLocal ? { ...record, payload: error } : record;
  }
}

function parseSubscription([first, second, third]: Subscription) {
  const hasParticipants = second !== undefined && typeof second !== 'function';
  const givenParticipants = hasParticipants ? listOf(first) : [];
  const participants = givenParticipants.length > 0 ? givenParticipants : [Participant.ALL];
  const events = listOf(hasParticipants ? second : first);
  const keys = participants.flatMap(participant =>
    events.map(event => ({ key: eventKeyOf(participant, event), participant, event })),
  );
  return { keys, listener: typeof second === 'function' ? second : third };
}
