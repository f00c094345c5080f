import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { hasSound } from './packets';

test('one damaged byte in a table of streams does not silence a recording', () => {
  const packets = readFileSync('service/offline/film/seg-0.mpegts');
  // The type of the sound in the first of the tables.
  packets[398] = 0xff;
  expect(hasSound(packets)).toBe(true);
});
