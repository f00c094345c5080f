/**
 * Channels between pages and the main process stand in typed tables: a channel's name, what travels on it, what comes
 * back, and who may use it for which files. Both ends take their types from the table, and the main process serves a
 * channel only to those whom the table names.
 */

/** Who may use a channel. */
export type Asker =
  /** Every page of the service or of the client, and the frames in it. */
  | 'service'
  /** Those, and the engine's page for a load that has failed. */
  | 'failed'
  /** The first, but for courseware that the client has fetched: where the student goes next is no business of a lesson's. */
  | 'guiding'
  /** The main frame of pages that may act on the student's machine. */
  | 'trusted'
  /** Those, and the main frame of courseware that the client has fetched: they save pictures and read packages. */
  | 'filing'
  /** The client's own pages. */
  | 'client';

// biome-ignore lint/suspicious/noExplicitAny: the parameters of any function
type Shape = (...args: any[]) => unknown;

/** A request has one answer; a message has none, or many; a question blocks the page until it is answered. */
type Kind = 'request' | 'message' | 'question';

/**
 * Which files a request names. Pages that may not act on the student's machine read those of lessons only, and change
 * no package.
 */
// biome-ignore lint/suspicious/noExplicitAny: the parameters of any function
export interface Files<Of extends Shape = (...args: any[]) => unknown> {
  readonly reads?: (...args: Parameters<Of>) => unknown[];
  readonly changes?: (...args: Parameters<Of>) => unknown[];
}

export interface Channel<K extends Kind = Kind, Of extends Shape = Shape> {
  readonly kind: K;
  readonly from: Asker;
  readonly files?: Files;
  /** For the types alone: there never is a value. */
  readonly shape?: Of;
}

export type Channels = Readonly<Record<string, Channel>>;

const rowOf =
  <K extends Kind>(kind: K, from: Asker) =>
  <Of extends Shape>(files?: Files<Of>): Channel<K, Of> => ({ kind, from, files });

/**
 * Makes the rows of a table: `request<(path: string) => number>()`. What a message's function returns is pushed back
 * on the channel of the same name.
 */
export const askedBy = (from: Asker) => ({
  request: rowOf('request', from),
  message: rowOf('message', from),
  question: rowOf('question', from),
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
