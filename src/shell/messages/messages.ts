import type { Unsubscribe } from '../../vocabulary/emitter';
import type { MessageEvent, MessageListener, Messages, RequestHandler, Transferable } from '../types';

type SyncHandler = (event: MessageEvent, ...args: Transferable[]) => Transferable;

/**
 * The main process's listeners and handlers, by channel. Messages from pages reach them through `emit`, `request` and
 * `requestSync`.
 */
export class MessageRegistry implements Messages {
  private readonly listeners = new Map<string, MessageListener[]>();
  private readonly handlers = new Map<string, RequestHandler>();
  private readonly syncHandlers = new Map<string, SyncHandler>();

  on(channel: string, listener: MessageListener): Unsubscribe {
    this.listeners.set(channel, [...(this.listeners.get(channel) ?? []), listener]);
    return () => this.removeListener(channel, listener);
  }

  once(channel: string, listener: MessageListener): Unsubscribe {
    const remove = this.on(channel, (event, ...args) => {
      remove();
      listener(event, ...args);
    });
    return remove;
  }

  private removeListener(channel: string, listener: MessageListener): void {
    const remaining = (this.listeners.get(channel) ?? []).filter(other => other !== listener);
    if (remaining.length > 0) this.listeners.set(channel, remaining);
    else this.listeners.delete(channel);
  }

  handle(channel: string, handler: RequestHandler): Unsubscribe {
    return register(this.handlers, channel, handler);
  }

  handleSync(channel: string, handler: SyncHandler): Unsubscribe {
    return register(this.syncHandlers, channel, handler);
  }

  emit(event: MessageEvent, channel: string, args: Transferable[]): void {
    for (const listener of this.listeners.get(channel) ?? []) {
      try {
        listener(event, ...args);
      } catch (error) {
        console.error(`a listener of "${channel}" failed:`, error);
      }
    }
  }

  request(event: MessageEvent, channel: string, args: Transferable[]): Transferable | Promise<Transferable> {
    const handler = this.handlers.get(channel);
    if (!handler) throw new Error(`nobody answers "${channel}"`);
    return handler(event, ...args);
  }

  requestSync(event: MessageEvent, channel: string, args: Transferable[]): Transferable {
    const handler = this.syncHandlers.get(channel);
    if (!handler) throw new Error(`nobody answers "${channel}" at once`);
    return handler(event, ...args);
  }
}

/** One handler a channel. */
function register<H>(handlers: Map<string, H>, channel: string, handler: H): Unsubscribe {
  if (handlers.has(channel)) throw new Error(`"${channel}" has a handler already`);
  handlers.set(channel, handler);
  return () => {
    if (handlers.get(channel) === handler) handlers.delete(channel);
  };
}
