import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { beforeAll, expect, test } from 'vitest';
import { studentAppConfig } from '../config';
import { _isTips_, decodePath, formatUnCode, toLocalPath } from './loadable-address';

beforeAll(() => studentAppConfig._bootstrap());

test.each([
  ['C:\\Users\\a b\\home.page', 'C:/Users/a%20b/home.page'],
  ['https://x/y?a=b', 'https://x/y?a=b'],
  ['vedozeroz://static/index.html?a=b', 'vedozeroz://static/index.html?a=b'],
  ['/lessons/第一课？.html', '/lessons/%E7%AC%AC%E4%B8%80%E8%AF%BE？.html'],
])('%s becomes loadable as %s', (address, loadable) => {
  expect(formatUnCode(address)).toBe(loadable);
});

test('an encoded path leads back to its file', () => {
  const file = resolve('/lessons/100% a#b/index.html');
  expect(toLocalPath(decodePath(formatUnCode(file)))).toBe(file);
  expect(toLocalPath(pathToFileURL(file).href)).toBe(file);
});

test('an address on another machine is no local file', () => {
  expect(() => toLocalPath('file://another-machine/home.html')).toThrow();
});

test.each([
  [1, 'https://h/p#top', 'https://h/p?__tips__=1#top'],
  [1, 'https://h/p?a=1&__tips__=0&b', 'https://h/p?a=1&__tips__=1&b'],
  [0, 'https://h/p?__tips__=1&a=1', 'https://h/p?a=1'],
  [1, 'https://h/p?commandData=x', 'https://h/p?commandData=x'],
  [0, 'https://h/p?n=%E8%AF%BE+1', 'https://h/p?n=课 1'],
  // What a value holds must not become arguments of its own.
  [0, 'https://h/p?next=https%3A%2F%2Fx%3Fa%3D1%26b%3D2%23c', 'https://h/p?next=https://x?a=1%26b=2%23c'],
])('with tips %i, %s is loaded as %s', (tips, address, expected) => {
  studentAppConfig._set('tips', tips);
  expect(_isTips_(address)).toBe(expected);
});
