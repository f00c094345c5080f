import { statsConsole } from '../console';
import { hasValue } from '../records';
import type { Condition } from './rule';

/** `eq` and `neq` compare strictly, so the type counts too. An unknown comparator never matches. */
export function compare(value: unknown, { t, v }: Condition['s'], comparator: string): boolean {
  statsConsole.log('COMPARE: ', value, { t, v }, comparator);
  const found = t === 'n' ? Number(value) : t === 's' ? String(value) : value;
  switch (comparator) {
    case 'eq':
      return found === v;
    case 'neq':
      return found !== v;
    case 'gt':
      return (found as number) > (v as number);
    case 'lt':
      return (found as number) < (v as number);
    case 'lk':
      return String(found).includes(String(v));
    case 'ex':
      return hasValue(found);
    default:
      return false;
  }
}
