import { host } from './host-objects';

export type Listener = (value: unknown) => void;
type WrappedListener = (event: unknown, value: unknown) => void;

/** The names on which the main process answers requests made with `execAction`. */
const REPLY_PREFIX = 'JsOnQefClientCall_';

/** Talks to the main process through `QCefClient`: one JSON text a message, one value a push. */
export class ShellPageBridge {
  private readonly listenerWrappedMap = new WeakMap<Listener, WrappedListener>();
  private requests = 0;

  onAction(channel: string, listener: Listener): void {
    const wrapped: WrappedListener = (_event, value) => {
      console.log(channel, value);
      listener(value);
    };
    this.listenerWrappedMap.set(listener, wrapped);
    host.QCefClient?.addEventListener(channel, wrapped);
  }

  async emitAction(channel: string, payload?: unknown): Promise<void> {
    this.send(channel, payload);
  }

  /** Settles with the first answer; the listener stays for a page that wants the later ones. */
  execAction(
    channel: string,
    payload: { __callback__?: string } & Record<string, unknown> = {},
  ): Promise<unknown> {
    const reply = payload.__callback__ ?? `${REPLY_PREFIX}${++this.requests}`;
    return new Promise(resolve => {
      this.onAction(reply, resolve);
      this.send(channel, { ...payload, __callback__: reply });
    });
  }

  off(channel: string, listener: Listener): void {
    const wrapped = this.listenerWrappedMap.get(listener);
    if (!wrapped) return;
    host.QCefClient?.removeEventListener(channel, wrapped);
    this.listenerWrappedMap.delete(listener);
  }

  private send(channel: string, payload?: unknown): void {
    if (payload) console.log(channel, payload);
    host.QCefClient?.callMethod(channel, JSON.stringify(payload));
  }
}
