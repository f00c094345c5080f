/** The one place where the main process begins to listen to pages: whoever a channel's table doesn't name is refused. */
import { inBackground } from '../base/log/background';
import type { MessageEvent, Messages, Unsubscribe } from '../shell/types';
import type { Asker, Channel, Channels } from '../vocabulary/contracts/channel';
import { isClientPage, isCourseware, isFailedLoad } from './service-pages';
import { isServicePage, isTrusted, logRefusal, mayFile, mayUse } from './trusted-senders';

/** What of the shell's messages a table needs. */
interface RegistryMethods {
  message: 'on';
  request: 'handle';
  question: 'handleSync';
}
type RegistryFor<Table extends Channels> = Pick<Messages, RegistryMethods[Table[keyof Table]['kind']]>;
type Sender = Pick<MessageEvent, 'frame' | 'page' | 'window'>;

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
  failed: sender => isServicePage(sender) || (sender.frame.isMainFrame && isFailedLoad(sender.frame.url)),
  // A downloaded classroom is the window's own page; courseware lies over one.
  guiding: sender =>
    isServicePage(sender) && (!isCourseware(sender.frame.url) || sender.page === sender.window?.page),
  trusted: isTrusted,
  filing: mayFile,
  client: ({ frame }) => isClientPage(frame.url),
};

/** Whether the sender is one of those whom the channel serves, for the files that he names; a refusal is logged. */
export function mayAsk(
  { from, files }: Channel,
  name: string,
  sender: Sender,
  args: readonly unknown[],
): boolean {
  const isAllowed = MAY_ASK[from](sender) && (!files || mayUse(sender, files, args));
  if (!isAllowed) logRefusal(name, sender);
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

function register(messages: Messages, name: string, channel: Channel, handler: AnyHandler): Unsubscribe {
  if (channel.kind === 'message') {
    return messages.on(name, (event, ...args) =>
      inBackground(name, (async () => mayAsk(channel, name, event, args) && handler(event, ...args))()),
    );
  }
  const answer: AnyHandler = (event, ...args) => {
    // To a stranger it looks as if there were no such channel.
    if (!mayAsk(channel, name, event, args)) throw new Error(`nobody answers "${name}"`);
    return handler(event, ...args);
  };
  return channel.kind === 'request' ? messages.handle(name, answer) : messages.handleSync(name, answer);
}
