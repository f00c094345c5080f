import { expect, test } from 'vitest';
import { Switches } from './command-line-switches';
import { mergeRecords } from './profile';

test('lists of one switch are joined, other values replaced', () => {
  const switches = new Switches().add('disable-features', 'A,B').add('lang', 'en').add('mute');
  switches.addAll([
    ['disable-features', 'C'],
    ['lang', 'zh'],
  ]);
  expect(switches.toArguments()).toEqual(['--disable-features=A,B,C', '--lang=zh', '--mute']);
});

test('settings are merged into those that the browser has written', () => {
  const storedValues = { profile: { name: 'x', values: { a: 1 } }, list: [1, 2] };
  const settings = { profile: { values: { b: 2 } }, list: [3] };
  expect(mergeRecords(storedValues, settings)).toEqual({
    profile: { name: 'x', values: { a: 1, b: 2 } },
    list: [3],
  });
});
