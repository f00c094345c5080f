import { expect, it, vi } from 'vitest';
import { formatMarkTime } from './video-marks';

vi.mock('../beacon', () => ({}));
vi.mock('../page-query', () => ({}));

it.each([
  [0, '00:00'],
  [59, '00:59'],
  [60, '01:00'],
  [3599, '59:59'],
  [3600, '01:00:00'],
  [7325, '02:02:05'],
])('formatMarkTime writes %i seconds as %s', (second, text) => {
  expect(formatMarkTime(second)).toBe(text);
});
