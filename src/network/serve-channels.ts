/** The one place where the main process begins to listen to pages. Calls that a page may not make are refused. */
import { inBackground } from '../base/log/background';
import type { MessageEvent, Messages, Unsubscribe } from '../shell/types';
import type { Channel, Channels } from '../vocabulary/contracts/channel';
import { mayCall, noteCaller } from './rights';

/** The method of the shell's messages that serves each kind of channel. */
interface RegistryMethods {
  message: 'on';
  request: 'handle';
  question: 'handleSync';
}
type RegistryFor<Table extends Channels> = Pick<Messages, RegistryMethods[Table[keyof Table]['kind']]>;

/** Answers a request or question; a message is answered with `event.reply`, or not at all. */
export type Handler<C> =
  C extends Channel<'message', infer Of>
    ? (event: MessageEvent, ...args: Parameters<Of>) => unknown
    : C extends Channel<'question', infer Of>
      ? (event: MessageEvent, ...args: Parameters<Of>) => ReturnType<Of>
      : C extends Channel<'request', infer Of>
        ? (event: MessageEvent, ...args: Parameters<Of>) => ReturnType<Of> | Promise<Awaited<ReturnType<Of>>>
        : never;
export type Handlers<Table extends Channels> = { readonly [Name in keyof Table]: Handler<Table[Name]> };

/** The function returned takes all channels of the table away again. */
export function serve<Table extends Channels>(
  messages: RegistryFor<Table>,
  table: Table,
  handlers: Handlers<Table>,
): Unsubscribe {
  const unsubscribers = Object.entries(table).map(([name, channel]) =>
    register(messages as Messages, name, channel, handlers[name] as AnyHandler),
  );
  return () => {
    for (const unsubscribe of unsubscribers) unsubscribe();
  };
}

type AnyHandler = (event: MessageEvent, ...args: unknown[]) => unknown;

function register(messages: Messages, name: string, channel: Channel, handler: AnyHandler): Unsubscribe {
  const admit = (event: MessageEvent, args: unknown[]) => {
    noteCaller(event);
    return mayCall(channel, name, event, args);
  };
  if (channel.kind === 'message') {
    return messages.on(name, (event, ...args) =>
      inBackground(name, (async () => admit(event, args) && handler(event, ...args))()),
    );
  }
  const checkedHandler: AnyHandler = (event, ...args) => {
    // To a stranger it looks as if there were no such channel.
    if (!admit(event, args)) throw new Error(`nobody answers "${name}"`);
    return handler(event, ...args);
  };
  return channel.kind === 'request'
    ? messages.handle(name, checkedHandler)
    : messages.handleSync(name, checkedHandler);
}
