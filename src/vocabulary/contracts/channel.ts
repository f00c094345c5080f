/**
 * Typed tables of the channels between pages and the main process. A row gives a channel's arguments and answer, the
 * kind of action that a call is (`ActionKind`), and the files, entries or addresses that a call names (`targets`). Both
 * ends take their types from the table, and the main process serves a channel only to pages that have the rights for
 * all of this.
 */

/** The kind of action that a call is. `src/network/rights.ts` has the table that says which pages may take which. */
export type ActionKind =
  /** Has no lasting effect; most calls are of this kind. */
  | 'calling'
  /** Reports that a page could not be loaded. */
  | 'failing'
  /**
   * Takes the student into class and out of it, hides or mutes the class, chooses the microphone and loudspeaker, or says
   * what is downloaded for it.
   */
  | 'controlling'
  /** Saves pictures or reads packages. */
  | 'filing'
  /** Acts on the student's computer or on other pages: starts programs, runs scripts, signs a user in. */
  | 'acting'
  /** For the client's own pages alone: its dialogs, its update, the developers' windows. */
  | 'managing';

// biome-ignore lint/suspicious/noExplicitAny: the parameters of any function
type AnyFunction = (...args: any[]) => unknown;

/** A request has one answer; a message has none, or many; a question blocks the page until it is answered. */
type Kind = 'request' | 'message' | 'question';

/** Rights that depend on what a call names. Each is a column of the table in `src/network/rights.ts`. */
export type Right =
  /** An `ActionKind`, for channels where the kind of action depends on the arguments. */
  | 'asks'
  /** Files that are read or changed, as paths or addresses. */
  | 'reads'
  | 'changes'
  /** Folders that are filled, emptied or deleted with all that is in them. */
  | 'replaces'
  /** Addresses that the client requests on behalf of the page. */
  | 'fetches'
  /** Keys that the page writes in the client's memory, and in the persisted store. */
  | 'remembers'
  | 'stores'
  /** Events that other pages and the services of the class hear. */
  | 'announces';

/**
 * Functions that read out of a call's arguments what the call names, one for each right. An empty name needs no right,
 * because the client then chooses by itself. Convert a name to a string before comparing it: a page may send
 * `['cookie']`, which doesn't equal 'cookie' but finds the same entry of a record.
 */
// biome-ignore lint/suspicious/noExplicitAny: the parameters of any function
export type TargetReaders<Call extends AnyFunction = (...args: any[]) => unknown> = {
  readonly [Name in Right]?: (...args: Parameters<Call>) => unknown[];
};

export interface Channel<K extends Kind = Kind, Call extends AnyFunction = AnyFunction> {
  readonly kind: K;
  readonly action: ActionKind;
  readonly targets?: TargetReaders;
  /** For the types alone: there never is a value. */
  readonly shape?: Call;
}

export type Channels = Readonly<Record<string, Channel>>;

const rowOf =
  <K extends Kind>(kind: K, action: ActionKind) =>
  <Call extends AnyFunction>(targets?: TargetReaders<Call>): Channel<K, Call> => ({ kind, action, targets });

/**
 * Makes the rows of a table: `request<(path: string) => number>()`. What a message's function returns is pushed back
 * on the channel of the same name.
 */
export const channelsFor = (action: ActionKind) => ({
  request: rowOf('request', action),
  message: rowOf('message', action),
  question: rowOf('question', action),
});

type Prefixed<Prefix extends string, Table> = {
  readonly [Name in keyof Table & string as `${Prefix}${Name}`]: Table[Name];
};

/** Puts a prefix before all names of a table, be it a table of channels or of the functions that serve them. */
export function prefixed<const Prefix extends string, Table extends object>(
  prefix: Prefix,
  table: Table,
): Prefixed<Prefix, Table> {
  const rows = Object.entries(table).map(([name, row]) => [prefix + name, row]);
  return Object.fromEntries(rows) as Prefixed<Prefix, Table>;
}

/** The arguments that the page sends on a channel. */
export type ArgumentsOf<C> = C extends Channel<Kind, infer Call> ? Parameters<Call> : never;
/** The answer that the page gets on a channel. */
export type AnswerOf<C> = C extends Channel<Kind, infer Call> ? ReturnType<Call> : never;
/** The names of a table's channels of one kind. */
export type NamesOf<Table extends Channels, K extends Kind> = {
  [Name in keyof Table & string]: Table[Name] extends Channel<K> ? Name : never;
}[keyof Table & string];

type Pushes<Table> = { [Name in keyof Table]: AnyFunction };

/** A page to which the main process pushes messages. `Table` has a function type for each channel's arguments. */
export interface PushTarget<Table extends Pushes<Table>> {
  send<Name extends keyof Table & string>(channel: Name, ...values: Parameters<Table[Name]>): void;
}
/** The page's end, which listens for these pushed messages. */
export interface PushSource<Table extends Pushes<Table>> {
  on<Name extends keyof Table & string>(channel: Name, listener: Table[Name]): () => void;
}
