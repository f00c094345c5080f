import { parseJson } from '../../vocabulary/parse-json';
import { isArray, isString } from '../tools/type-guards';

/** Reads the argument of a page's call. Pages pass the value itself or its JSON text, and either also as a list of one. */
export function formatArgs(argument: unknown): unknown {
  const value = isArray(argument) && argument.length === 1 ? argument[0] : argument;
  return isString(value) ? parseJson(value, value) : value;
}
