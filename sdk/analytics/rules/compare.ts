import { statsConsole } from '../console';
import { hasValue } from '../records';
import type { Condition } from './rule';

/** `eq` and `neq` compare strictly, so the type counts too. An unknown comparator never matches. */
export function compare(value: unknown, { t, v }: Condition['s'], comparator: string): boolean {
  statsConsole.log('COMPARE: ', value, { t, v }, comparator);
  const actual = t === 'n' ? Number(value) : t === 's' ? String(value) : value;
  switch (comparator) {
    case 'eq':
      return actual === v;
    case 'neq':
      return actual !== v;
    case 'gt':
      return (actual as number) > (v as number);
    case 'lt':
      return (actual as number) < (v as number);
    case 'lk':
      return String(actual).includes(String(v));
    case 'ex':
      return hasValue(actual);
    default:
      return false;
  }
}
