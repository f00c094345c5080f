import { expect, test } from 'vitest';
import { choosePicture } from './picture-choice';

test('the launch pictures of the main edition alternate, even if the stored index is invalid', () => {
  const pictures = Object.fromEntries(
    ['Orvane/launch1.jpg', 'Orvane/launch2.jpg', 'Selu/launch.png'].map(p => [`./pictures/${p}`, p]),
  );
  const stored = new Map([['imageIndex', 'NaN']]);
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  };
  const shown = ['Orvane', 'Orvane', 'Orvane', 'Selu', 'unknown'].map(edition =>
    choosePicture(pictures, edition, storage),
  );
  expect(shown).toEqual([
    'Orvane/launch1.jpg',
    'Orvane/launch2.jpg',
    'Orvane/launch1.jpg',
    'Selu/launch.png',
    undefined,
  ]);
});
