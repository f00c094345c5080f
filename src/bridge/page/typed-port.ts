import type { PagePort } from '../../shell/page';
import type { Unsubscribe } from '../../shell/types';
import type { AnswerOf, ArgumentsOf, Channels, NamesOf } from '../../vocabulary/contracts/channel';

/** The page's port, for the channels of one table. */
export interface TypedPort<Table extends Channels> {
  send<Name extends NamesOf<Table, 'message'>>(channel: Name, ...args: ArgumentsOf<Table[Name]>): void;
  request<Name extends NamesOf<Table, 'request'>>(
    channel: Name,
    ...args: ArgumentsOf<Table[Name]>
  ): Promise<Awaited<AnswerOf<Table[Name]>>>;
  requestSync<Name extends NamesOf<Table, 'question'>>(
    channel: Name,
    ...args: ArgumentsOf<Table[Name]>
  ): AnswerOf<Table[Name]>;
  /** What the main process pushes back on a message's channel. */
  on<Name extends NamesOf<Table, 'message'>>(
    channel: Name,
    listener: (value: AnswerOf<Table[Name]>) => void,
  ): Unsubscribe;
}

export const toTypedPort = <Table extends Channels>(port: PagePort) => port as unknown as TypedPort<Table>;
