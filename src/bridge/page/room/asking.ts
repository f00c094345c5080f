import type { Channels, Given, Gotten, NamesOf } from '../../../vocabulary/contracts/channel';
import type { CallerIds } from '../../../vocabulary/contracts/second-generation';
import type { TypedPort } from '../typed-port';

type Answered<Table extends Channels, Name extends keyof Table> = Promise<Awaited<Gotten<Table[Name]>>>;

/** The three ways in which page methods ask: with the caller's ids alone, with his record laid over them, as it is. */
export function asking<Table extends Channels>(port: TypedPort<Table>, ids: () => CallerIds) {
  type Name = NamesOf<Table, 'request'>;
  const ask = port.request as (channel: string, ...args: unknown[]) => Promise<never>;
  return {
    withIds:
      <N extends Name>(channel: N) =>
      (): Answered<Table, N> =>
        ask(channel, ids()),
    withOptions:
      <N extends Name>(channel: N) =>
      (options?: Given<Table[N]>[0]): Answered<Table, N> =>
        ask(channel, { ...ids(), ...(options as object) }),
    /** No more values than the channel takes: whoever is handed such a method, as `then` is, adds some of his own. */
    asGiven:
      <N extends Name>(channel: N, count = 1) =>
      (...args: Given<Table[N]>): Answered<Table, N> =>
        ask(channel, ...args.slice(0, count)),
  };
}
