import { IpcLog } from '../base/log/logger';
import { type Handlers, serve } from '../network/serve-channels';
import { messages } from '../shell';
import type { MessageEvent, Unsubscribe, Window } from '../shell/types';
import type { AnswerOf, ArgumentsOf, Channel } from '../vocabulary/contracts/channel';

type Messages = Readonly<Record<string, Channel<'message'>>>;
type Answers<Table extends Messages> = {
  readonly [Name in keyof Table]: (
    ...args: ArgumentsOf<Table[Name]>
  ) => AnswerOf<Table[Name]> | Promise<AnswerOf<Table[Name]>>;
};

/**
 * Serves the channels to the page of this window only. Other pages of the client share windows with untrusted pages.
 */
export function servePage<Table extends Messages>(
  { page }: Window,
  channels: Table,
  answers: Answers<Table>,
): Unsubscribe {
  const handlers = Object.keys(channels).map(channel => [
    channel,
    async (event: MessageEvent, [json]: [string?]) => {
      if (event.page !== page) return IpcLog.error(`${channel}: 不受信任的发送者，已忽略`, event.page.url);
      try {
        const value = JSON.parse(json ?? '{}');
        const answer = await answers[channel]!(...([value] as ArgumentsOf<Table[string]>));
        if (value.__callback__) event.reply(value.__callback__, answer);
      } catch (error) {
        logFailure(channel, error as Error);
      }
    },
  ]);
  return serve(messages, channels, Object.fromEntries(handlers) as Handlers<Table>);
}

function logFailure(channel: string, { name, stack, message }: Error): void {
  IpcLog.error(
    `channel: ${channel}发生错误，\n错误原因: ${name},\n错误堆栈: ${stack},\n错误信息: ${message}, `,
  );
}
