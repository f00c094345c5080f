import { expect, test, vi } from 'vitest';

await vi.hoisted(async () => (await import('../../../test/support/page-globals')).stubPage());
const { besideOf, NOWHERE } = await import('./areas');

const BOARD = { x: 0, y: 184, width: 230, height: 300 };

test.each([
  ['covered by the board', BOARD, 470, 230],
  ['below it', BOARD, 490, 26],
  ['beside the folded one', { ...BOARD, width: 25 }, 470, 26],
  ['without a board', NOWHERE, 470, 26],
])('a tip %s begins where it can be read', (_, board, y, x) => {
  const tip = { x: 26, y, width: 500, height: 120 };
  expect(besideOf(board, tip)).toEqual({ ...tip, x });
});
