import type { MessageEvent, Window } from '../../shell/types';
import type { DacetClientListenMethod } from '../../vocabulary/first-generation';

/** One call of a page, the same for both kinds of pages. */
export interface PageCall {
  /** As the page gave them. */
  readonly args: readonly unknown[];
  readonly event: MessageEvent;
  /** The asking window's id, or a part of its page's address. */
  readonly callerId: number | string;
  /** The window that the call is about. Fails when there is none: such a call has no effect and no answer. */
  readonly window: Window;
  answer(name: DacetClientListenMethod, value: unknown): void;
}

/** A method answers through its call, or not at all. */
export type PageMethod = (call: PageCall) => void | Promise<void>;

/** A record, or the JSON text of one: pages send either. Throws for anything else. */
export function readRecord(value: unknown): Record<string, unknown> {
  const record = typeof value === 'string' ? JSON.parse(value) : value;
  if (typeof record !== 'object' || record === null) throw new TypeError('a record was expected');
  return record;
}

export const readText = (value: unknown): string => {
  if (typeof value !== 'string') throw new TypeError('a text was expected');
  return value;
};

/** Isolated pages add a record as last argument: whether the page gave a function that waits for an answer. */
const hasCallbackRecord = (args: readonly unknown[]): boolean =>
  typeof (args.at(-1) as { callback?: unknown } | null | undefined)?.callback === 'boolean';

export const waitsForAnswer = (args: readonly unknown[]): boolean =>
  hasCallbackRecord(args) && (args.at(-1) as { callback: boolean }).callback;

export const withoutCallbackRecord = (args: unknown[]): unknown[] =>
  hasCallbackRecord(args) ? args.slice(0, -1) : args;
