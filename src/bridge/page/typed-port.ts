import type { PagePort } from '../../shell/page';
import type { Unsubscribe } from '../../shell/types';
import type { Channels, Given, Gotten, NamesOf } from '../../vocabulary/contracts/channel';

/** The page's port, for the channels of one table. */
export interface TypedPort<Table extends Channels> {
  send<Name extends NamesOf<Table, 'message'>>(channel: Name, ...args: Given<Table[Name]>): void;
  request<Name extends NamesOf<Table, 'request'>>(
    channel: Name,
    ...args: Given<Table[Name]>
  ): Promise<Awaited<Gotten<Table[Name]>>>;
  requestSync<Name extends NamesOf<Table, 'question'>>(
    channel: Name,
    ...args: Given<Table[Name]>
  ): Gotten<Table[Name]>;
  /** What the main process pushes back on a message's channel. */
  on<Name extends NamesOf<Table, 'message'>>(
    channel: Name,
    listener: (value: Gotten<Table[Name]>) => void,
  ): Unsubscribe;
}

export const typedPort = <Table extends Channels>(port: PagePort) => port as unknown as TypedPort<Table>;
