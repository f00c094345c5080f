import type { AnswerOf, ArgumentsOf, Channels, NamesOf } from '../../../vocabulary/contracts/channel';
import type { CallerIds } from '../../../vocabulary/contracts/second-generation';
import type { TypedPort } from '../typed-port';

type AnswerTo<Table extends Channels, Name extends keyof Table> = Promise<Awaited<AnswerOf<Table[Name]>>>;

/** Page methods send one of three things: the page's ids, the ids with the caller's options, or the given arguments. */
export function createRequestMethods<Table extends Channels>(
  port: TypedPort<Table>,
  getIds: () => CallerIds,
) {
  type Name = NamesOf<Table, 'request'>;
  const request = port.request as (channel: string, ...args: unknown[]) => Promise<never>;
  return {
    withIds:
      <N extends Name>(channel: N) =>
      (): AnswerTo<Table, N> =>
        request(channel, getIds()),
    withOptions:
      <N extends Name>(channel: N) =>
      (options?: ArgumentsOf<Table[N]>[0]): AnswerTo<Table, N> =>
        request(channel, { ...getIds(), ...(options as object) }),
    /** Sends `count` values at most: a method that is handed over as a callback, to `then` or `map`, is given more. */
    withArguments:
      <N extends Name>(channel: N, count = 1) =>
      (...args: ArgumentsOf<Table[N]>): AnswerTo<Table, N> =>
        request(channel, ...args.slice(0, count)),
  };
}
