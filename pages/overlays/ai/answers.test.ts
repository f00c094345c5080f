import { expect, test } from 'vitest';
import { creditOfAnswer, digitsOf, type FeedbackOptions, isCelebrated, kindOf } from './answers';

test.each<[FeedbackOptions, kind: string, digits: string, isParty: boolean]>([
  [{ type: 0, creditClerk: '+12' }, 'right', '12', true],
  [{ type: '0' }, 'right', '0', false],
  [{ type: 4, creditClerk: 5 }, 'wrong', '5', false],
  [{ type: 3 }, 'join', '0', true],
  [{ type: 7, creditClerk: 5 }, 'join', '5', false],
  [{ type: 0, creditClerk: '很多' }, 'right', '', false],
  [{}, 'join', '0', false],
])('feedback for %j: kind "%s", credit "%s", celebrated %s', (options, kind, digits, isParty) => {
  expect(kindOf(options, 'join')).toBe(kind);
  expect(digitsOf(creditOfAnswer(options)).join('')).toBe(digits);
  expect(isCelebrated(options)).toBe(isParty);
});
