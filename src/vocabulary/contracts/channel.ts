/**
 * Channels between pages and the main process stand in typed tables: a channel's name, what travels on it, what comes
 * back, what it comes to, and what it names. Both ends take their types from the table, and the main process
 * serves a channel only to pages that may do so much.
 */

/** What asking on a channel comes to. Whose pages may do that stands in one table (`src/network/rights.ts`). */
export type Deed =
  /** Nothing that lasts: most calls. */
  | 'calling'
  /** Telling that a page could not be loaded. */
  | 'failing'
  /** Leading the student into class and out of it, hiding and muting it, and saying what is fetched for it. */
  | 'guiding'
  /** Saving pictures and reading packages. */
  | 'filing'
  /** Acting on the student's machine and on other pages: programs, scripts, who is signed in. */
  | 'acting'
  /** For the client's own pages alone: its dialogs, its update, the developers' windows. */
  | 'managing';

// biome-ignore lint/suspicious/noExplicitAny: the parameters of any function
type Shape = (...args: any[]) => unknown;

/** A request has one answer; a message has none, or many; a question blocks the page until it is answered. */
type Kind = 'request' | 'message' | 'question';

/** What a page may have a right to by name: each is a column of that table. */
export type Right =
  /** Deeds, where what a call comes to depends on its arguments. */
  | 'asks'
  /** Files, as paths or addresses. */
  | 'reads'
  | 'changes'
  /** Folders that are filled, emptied or deleted with all that is in them. */
  | 'replaces'
  /** Addresses that the client asks for the page. */
  | 'fetches'
  /** Entries that it writes in the client's memory, and in the persisted store. */
  | 'remembers'
  | 'stores'
  /** Events that other pages and the services of the class hear. */
  | 'announces';

/**
 * What a call names, read out of its arguments. Where it names nothing, the client chooses. Pages send lists for texts,
 * and who looks a name up in a record finds it by either: so a name that is compared here is made a text first.
 */
// biome-ignore lint/suspicious/noExplicitAny: the parameters of any function
export type Wishes<Of extends Shape = (...args: any[]) => unknown> = {
  readonly [Name in Right]?: (...args: Parameters<Of>) => unknown[];
};

export interface Channel<K extends Kind = Kind, Of extends Shape = Shape> {
  readonly kind: K;
  readonly deed: Deed;
  readonly wishes?: Wishes;
  /** For the types alone: there never is a value. */
  readonly shape?: Of;
}

export type Channels = Readonly<Record<string, Channel>>;

const rowOf =
  <K extends Kind>(kind: K, deed: Deed) =>
  <Of extends Shape>(wishes?: Wishes<Of>): Channel<K, Of> => ({ kind, deed, wishes });

/**
 * Makes the rows of a table: `request<(path: string) => number>()`. What a message's function returns is pushed back
 * on the channel of the same name.
 */
export const channelsFor = (deed: Deed) => ({
  request: rowOf('request', deed),
  message: rowOf('message', deed),
  question: rowOf('question', deed),
});

type Prefixed<Prefix extends string, Table> = {
  readonly [Name in keyof Table & string as `${Prefix}${Name}`]: Table[Name];
};

/** The same rows under longer names: of a table of channels, or of those who serve them. */
export function prefixed<const Prefix extends string, Table extends object>(
  prefix: Prefix,
  table: Table,
): Prefixed<Prefix, Table> {
  const rows = Object.entries(table).map(([name, row]) => [prefix + name, row]);
  return Object.fromEntries(rows) as Prefixed<Prefix, Table>;
}

/** What the page gives. */
export type Given<C> = C extends Channel<Kind, infer Of> ? Parameters<Of> : never;
/** What the page gets. */
export type Gotten<C> = C extends Channel<Kind, infer Of> ? ReturnType<Of> : never;
/** The names of one kind. */
export type NamesOf<Table extends Channels, K extends Kind> = {
  [Name in keyof Table & string]: Table[Name] extends Channel<K> ? Name : never;
}[keyof Table & string];

type Pushes<Of> = { [Name in keyof Of]: Shape };

/** A page as the main process tells it something unasked; `Of` says what, name by name. */
export interface Told<Of extends Pushes<Of>> {
  send<Name extends keyof Of & string>(channel: Name, ...values: Parameters<Of[Name]>): void;
}
/** The page's end of that. */
export interface Hears<Of extends Pushes<Of>> {
  on<Name extends keyof Of & string>(channel: Name, listener: Of[Name]): () => void;
}
