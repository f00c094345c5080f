/** What kind of value something is. */
const kindOf = (value: unknown) => Object.prototype.toString.call(value).slice(8, -1);

export const isString = (value: unknown): value is string => typeof value === 'string';
export const isBoolean = (value: unknown): value is boolean => typeof value === 'boolean';
export const isNumber = (value: unknown): value is number => typeof value === 'number';
export const isSymbol = (value: unknown): value is symbol => typeof value === 'symbol';
export const isUndefined = (value: unknown): value is undefined => value === undefined;
export const isNull = (value: unknown): value is null => value === null;
export const isArray = (value: unknown): value is unknown[] => Array.isArray(value);

/** A plain record: no list, no null, no function. */
export const isObject = (value: unknown): value is Record<string, unknown> => kindOf(value) === 'Object';
/** True or false for a record, nothing for anything else. */
export const isEmptyObject = (value: unknown): boolean | undefined =>
  isObject(value) ? Object.keys(value).length === 0 : undefined;

/** Async functions don't count. */
export const isFunction = (value: unknown): value is (...args: unknown[]) => unknown =>
  kindOf(value) === 'Function';
export const isAsyncFunction = (value: unknown): value is (...args: unknown[]) => Promise<unknown> =>
  kindOf(value) === 'AsyncFunction';
export const isPromise = (value: unknown): value is PromiseLike<unknown> =>
  typeof (value as PromiseLike<unknown> | null | undefined)?.then === 'function';
