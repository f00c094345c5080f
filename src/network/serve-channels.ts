/** The one place where the main process begins to listen to pages: whoever a channel's table doesn't name is refused. */
import { inBackground } from '../base/log/background';
import type { MessageEvent, Messages, Unsubscribe } from '../shell/types';
import type { Asker, Channel, Channels } from '../vocabulary/contracts/channel';
import { isClientPage } from './service-pages';
import { isServicePage, isTrusted, logRefusal, mayFile } from './trusted-senders';

/** What of the shell's messages a table needs. */
interface RegistryMethods {
  message: 'on';
  request: 'handle';
  question: 'handleSync';
}
type RegistryFor<Table extends Channels> = Pick<Messages, RegistryMethods[Table[keyof Table]['kind']]>;
type Sender = Pick<MessageEvent, 'frame'>;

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

const MAY_ASK: Readonly<Record<Asker, (sender: Sender) => boolean>> = {
  service: isServicePage,
  trusted: isTrusted,
  filing: mayFile,
  client: ({ frame }) => isClientPage(frame.url),
};

/** Whether the sender is one of those; a refusal is logged. */
export function mayAsk(asker: Asker, channel: string, sender: Sender): boolean {
  const isAllowed = MAY_ASK[asker](sender);
  if (!isAllowed) logRefusal(channel, sender);
  return isAllowed;
}

/** The function returned takes all channels of the table away again. */
export function serve<Table extends Channels>(
  messages: RegistryFor<Table>,
  table: Table,
  handlers: Handlers<Table>,
): Unsubscribe {
  const stops = Object.entries(table).map(([name, channel]) =>
    register(messages as Messages, name, channel, handlers[name] as AnyHandler),
  );
  return () => {
    for (const stop of stops) stop();
  };
}

type AnyHandler = (event: MessageEvent, ...args: unknown[]) => unknown;

function register(
  messages: Messages,
  name: string,
  { kind, from }: Channel,
  handler: AnyHandler,
): Unsubscribe {
  if (kind === 'message') {
    return messages.on(name, (event, ...args) => {
      if (mayAsk(from, name, event)) inBackground(name, (async () => handler(event, ...args))());
    });
  }
  const answer: AnyHandler = (event, ...args) => {
    // To a stranger it looks as if there were no such channel.
    if (!mayAsk(from, name, event)) throw new Error(`nobody answers "${name}"`);
    return handler(event, ...args);
  };
  return kind === 'request' ? messages.handle(name, answer) : messages.handleSync(name, answer);
}
