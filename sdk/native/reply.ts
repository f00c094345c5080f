/** How the app around a page is asked, and how it answers. */

/** The member `code` of a reply. */
export const HybridStatus = {
  SUCCESS: 200,
  ERROR: 500,
  COMPLETE: 202,
  NOT_FOUND: 404,
  INTERRUPT: 403,
} as const;

// biome-ignore lint/suspicious/noExplicitAny: with "unknown" an author's own interfaces would be refused
export type Data = Record<string, any>;

/**
 * Gets the app's reply. A handler that has a `remove` may be called many times: `remove` then decides when its page
 * global is deleted.
 */
export interface Handler {
  // biome-ignore lint/suspicious/noExplicitAny: every action has its own reply
  (reply: any, ...rest: any[]): unknown;
  remove?: (name: string) => unknown;
}

export type Transport = (action: string, data?: Data | Handler, handler?: Handler) => void;

/**
 * Callers without data may pass the handler in its place: the data are then an empty record. Pages without types may
 * also pass null.
 */
export function readArguments<Options extends object>(
  data?: Options | Handler | null,
  handler?: Handler,
): [data: Options | undefined, handler: Handler | undefined] {
  return typeof data === 'function' ? [{} as Options, data as Handler] : [data ?? undefined, handler];
}
