import { expect, test } from 'vitest';
import { compare } from './compare';

test.each([
  ['', 'n', 'eq', 0, true],
  ['0', 'n', 'eq', '0', false],
  [3, 's', 'eq', '3', true],
  ['3', 'n', 'neq', 4, true],
  ['10', 'n', 'gt', 9, true],
  ['10', 'n', 'lt', 9, false],
  ['数学思维', 's', 'lk', '思维', true],
  ['', 's', 'ex', '', false],
  ['x', 's', 'constructor', 'x', false],
] as const)('comparing %j as type "%s" with %s %j gives %s', (value, t, comparator, v, isMatch) => {
  expect(compare(value, { t, v }, comparator)).toBe(isMatch);
});
