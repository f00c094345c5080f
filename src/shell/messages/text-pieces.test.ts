import { expect, test } from 'vitest';
import { LongText } from './growing-text';
import { textPieces } from './text-pieces';

test('texts that are sent in pieces arrive complete, even after another one has broken off', () => {
  const join = textPieces.joiner(new LongText());
  const long = 'x'.repeat(100_000);
  for (const texts of [['short'], [long, 'é', '学'.repeat(40_000), long], [long, long], ['']]) {
    for (const piece of textPieces.cut([long, long]).slice(0, -2)) expect(join(piece)).toBe(null);
    expect(textPieces.cut(texts).map(join).at(-1)).toBe(texts.join(''));
  }
});

test.each(['', '-1', '9e15', 'x', '5'])('a text with the wrong length "%s" arrives complete', length => {
  const join = textPieces.joiner(new LongText());
  expect([`(${length}`, '+some text', ')'].map(join).at(-1)).toBe('some text');
});
