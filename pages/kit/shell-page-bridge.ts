import type { AnswerOf, ArgumentsOf, Channels } from '../../src/vocabulary/contracts/channel';
import { hostObjects } from './host-objects';

// biome-ignore lint/suspicious/noExplicitAny: every channel has its own value
type Listener = (value: any) => void;
type WrappedListener = (event: unknown, value: unknown) => void;

/** Begins the names of the channels on which the main process answers `execAction`. */
const REPLY_PREFIX = 'JsOnQefClientCall_';

/**
 * Talks to the main process through `QCefClient`: a message is a JSON text, a push is a value. `Pushes` are the events
 * that the page receives, `Calls` is the table of the channels that it may call.
 */
export class ShellPageBridge<
  Pushes extends { [Name in keyof Pushes]: Listener },
  Calls extends Channels = Record<never, never>,
> {
  private readonly listenerWrappedMap = new WeakMap<Listener, WrappedListener>();
  private requestCount = 0;

  onAction<Name extends keyof Pushes & string>(channel: Name, listener: Pushes[Name]): void {
    this.listen(channel, listener);
  }

  async emitAction<Name extends keyof Calls & string>(
    channel: Name,
    ...[payload]: ArgumentsOf<Calls[Name]>
  ): Promise<void> {
    this.send(channel, payload);
  }

  /** Settles with the first answer; the listener stays for a page that wants the later ones. */
  execAction<Name extends keyof Calls & string>(
    channel: Name,
    payload: { __callback__?: string } & Record<string, unknown> = {},
  ): Promise<AnswerOf<Calls[Name]>> {
    const replyChannel = payload.__callback__ ?? `${REPLY_PREFIX}${++this.requestCount}`;
    return new Promise(resolve => {
      this.listen(replyChannel, resolve);
      this.send(channel, { ...payload, __callback__: replyChannel });
    });
  }

  off<Name extends keyof Pushes & string>(channel: Name, listener: Pushes[Name]): void {
    const wrappedListener = this.listenerWrappedMap.get(listener);
    if (!wrappedListener) return;
    hostObjects.QCefClient?.removeEventListener(channel, wrappedListener);
    this.listenerWrappedMap.delete(listener);
  }

  private listen(channel: string, listener: Listener): void {
    const wrappedListener: WrappedListener = (_event, value) => {
      console.log(channel, value);
      listener(value);
    };
    this.listenerWrappedMap.set(listener, wrappedListener);
    hostObjects.QCefClient?.addEventListener(channel, wrappedListener);
  }

  private send(channel: string, payload?: unknown): void {
    if (payload) console.log(channel, payload);
    hostObjects.QCefClient?.callMethod(channel, JSON.stringify(payload));
  }
}
