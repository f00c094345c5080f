import { expect, test } from 'vitest';
import { GrowingText } from './growing-text';
import { textPieces } from './text-pieces';

test('texts that are sent in pieces arrive complete, even after another one has broken off', () => {
  const join = textPieces.makeJoiner(new GrowingText());
  const long = 'x'.repeat(100_000);
  for (const texts of [['short'], [long, 'é', '学'.repeat(40_000), long], [long, long], ['']]) {
    for (const piece of textPieces.cut([long, long]).slice(0, -2)) expect(join(piece)).toBe(null);
    expect(textPieces.cut(texts).map(join).at(-1)).toBe(texts.join(''));
  }
});

test('nothing is kept of a text that is longer than its sender may send', () => {
  const join = textPieces.makeJoiner(new GrowingText(() => 100_000));
  const measureJoinedText = (length: number) =>
    textPieces
      .cut(['x'.repeat(length)])
      .map(join)
      .at(-1)!.length;
  expect(measureJoinedText(500_000)).toBeLessThan(100_000);
  expect(measureJoinedText(90_000)).toBe(90_000);
});

test.each(['', '-1', '9e15', 'x', '5'])('a text with the wrong length "%s" arrives complete', length => {
  const join = textPieces.makeJoiner(new GrowingText());
  expect([`(${length}`, '+some text', ')'].map(join).at(-1)).toBe('some text');
});
