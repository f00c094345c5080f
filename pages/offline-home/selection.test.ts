import { expect, test } from 'vitest';
import { Selection } from './selection';

test('a ticked download that has ended, and so left the list, is not deleted with the others', () => {
  const selection = new Selection();
  selection.toggle(['3', '2', '1']);
  expect(selection.getTickedIds(['1', '3', '4'])).toEqual(['3', '1']);
});
