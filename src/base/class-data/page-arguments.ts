import { parsed } from '../../vocabulary/parsed';
import { isArray, isString } from '../tools/type-guards';

/** What a page passed with a call: the value itself, or its JSON text, alone or as a list of one. */
export function formatArgs(argument: unknown): unknown {
  const value = isArray(argument) && argument.length === 1 ? argument[0] : argument;
  return isString(value) ? parsed(value, value) : value;
}
