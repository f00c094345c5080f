import { expect, test } from 'vitest';
import { findViewsToEnd } from './forced-end';

const names = {
  3: 'room',
  4: 'courseContainer',
  9: 'helpCenter_17',
  10: 'COMMON_UI_RESIDENT_SINGLE_EnergyShow',
  12: 'toast_5',
  15: 'interact',
  16: undefined,
};

test.each([
  ['a record', names],
  ['a Map', new Map(Object.entries(names).map(([id, name]) => [Number(id), name]))],
])('questions and passing overlays end where the client names the views in %s', (_kind, viewNames) => {
  expect(findViewsToEnd(viewNames).map(({ id }) => id)).toEqual([12, 15, 16]);
});
