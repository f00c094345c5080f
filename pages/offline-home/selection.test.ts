import { expect, test } from 'vitest';
import { Selection } from './selection';

test('a ticked download that has ended, and so left the list, is not deleted with the others', () => {
  const selection = new Selection();
  selection.toggle(['1', '2', '3']);
  expect(selection.among(['1', '3', '4'])).toEqual(['1', '3']);
});
