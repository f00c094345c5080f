/** The client's own pages (launch, update, developer tools): plain one-way channels. */
import { port } from '../../shell/page';
import type { Unsubscribe } from '../../shell/types';

type Listener = (event: unknown, ...values: unknown[]) => void;

const subscriptions = new Map<string, Map<Listener, Unsubscribe>>();

function addEventListener(channel: string, listener: Listener): void {
  removeEventListener(channel, listener);
  const listeners = subscriptions.get(channel) ?? new Map<Listener, Unsubscribe>();
  // Pages expect an event object before the values, so they get an empty one.
  listeners.set(
    listener,
    port.on(channel, (...values) => listener({}, ...values)),
  );
  subscriptions.set(channel, listeners);
}

function removeEventListener(channel: string, listener: Listener): void {
  subscriptions.get(channel)?.get(listener)?.();
  subscriptions.get(channel)?.delete(listener);
}

/** The main process gets one list with all values. */
const callMethod = (channel: string, ...values: unknown[]) => port.send(channel, values);

const QCefClient = Object.freeze({ addEventListener, removeEventListener, callMethod });
Object.defineProperty(globalThis, 'QCefClient', { value: QCefClient, enumerable: true });
