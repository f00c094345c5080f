import { expect, test } from 'vitest';
import { choosePicture } from './picture-choice';

test('the launch pictures of the main edition alternate, even if the stored index is invalid', () => {
  const pictures = Object.fromEntries(
    ['Orvane/launch1.jpg', 'Orvane/launch2.jpg', 'Selu/launch.png'].map(p => [`./pictures/${p}`, p]),
  );
  const storedItems = new Map([['imageIndex', 'NaN']]);
  const storage = {
    getItem: (key: string) => storedItems.get(key) ?? null,
    setItem: (key: string, value: string) => void storedItems.set(key, value),
  };
  const chosenPictures = ['Orvane', 'Orvane', 'Orvane', 'Selu', 'unknown'].map(edition =>
    choosePicture(pictures, edition, storage),
  );
  expect(chosenPictures).toEqual([
    'Orvane/launch1.jpg',
    'Orvane/launch2.jpg',
    'Orvane/launch1.jpg',
    'Selu/launch.png',
    undefined,
  ]);
});
