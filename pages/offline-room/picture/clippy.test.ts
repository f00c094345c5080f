import { expect, test } from 'vitest';
import { createClipPath } from './clippy';

test('the page gets a hole for one video below it, and for two', () => {
  const lecture = { x: 100, y: 50, w: 640, h: 360 };
  expect(createClipPath(lecture)).toBe(
    'polygon(0 0,0 100%,101px 100%,101px 52px,739px 52px,739px 408px,101px 408px,101px 100%,100% 100%,100% 0)',
  );
  expect(createClipPath(lecture, { x: 800, y: 50, w: 200, h: 150 })).toMatch(
    /,100% 100%,100% 198px,801px 198px,801px 52px,999px 52px,999px 198px,100% 198px,100% 0\)$/,
  );
});
