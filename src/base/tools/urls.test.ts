import { beforeEach, expect, test, vi } from 'vitest';
import {
  addURLIgnoreArg,
  fillFileProtocol,
  fixPathSuffixBackslash,
  formatProtocolURL,
  getDomain,
  getSearchParams,
  getUrlparams,
  removeURLIgnoreArg,
  withQuery,
} from './urls';

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
});

test.each<[(...given: never[]) => unknown, unknown[], unknown]>([
  [getDomain, ['https://a.com:81/x'], 'a.com:81'],
  [getDomain, ['/home/a'], ''],
  [getSearchParams, ['https://a.com/?lessonId=5&b=', 'lessonId'], '5'],
  [getSearchParams, ['https://a.com/?lessonId=5&b=', 'b'], 0],
  [getSearchParams, ['https://a.com/?lessonId=5', 'courseId'], 0],
  [getUrlparams, ['https://a.com/?y=%E4%B8%80&x=1#/top', 'x'], '1#/top'],
  [getUrlparams, ['https://a.com/?y=%E4%B8%80&x=1', 'y'], '一'],
  [getUrlparams, ['https://a.com/x=1', 'x'], null],
  [formatProtocolURL, ['app://host/a/b?x=1#/'], { url: 'host/a/b', search: '?x=1' }],
  [formatProtocolURL, ['app://host/a/b#/'], { url: 'host/a/b', search: '' }],
  [formatProtocolURL, ['app://host/a#top?x=1'], { url: 'host/a#top?x=1', search: '' }],
  [fixPathSuffixBackslash, ['C:\\a\\'], 'C:\\a\\/'],
  [fixPathSuffixBackslash, ['/a/'], '/a/'],
  [fixPathSuffixBackslash, [''], ''],
  [fillFileProtocol, ['C:\\a'], 'file://C:\\a'],
  [fillFileProtocol, ['file:///a'], 'file:///a'],
  [
    withQuery,
    ['https://a.com/', { a: [1, 2], b: [{}], c: {} }],
    'https://a.com/?a=1%2C2&b=%5B%7B%7D%5D&c=%7B%7D',
  ],
  [
    withQuery,
    ['https://a.com/?a=%7e#x', { b: '一 ', c: undefined, d: 0 }],
    'https://a.com/?a=%7e&b=%E4%B8%80+&d=0#x',
  ],
])('%o of %j is %j', (tool, args, expected) => {
  expect(tool(...(args as never[]))).toEqual(expected);
});

const ignoreArgument = 'pc_ignore_cloud_match=1';

test.each([
  ['https://a.com/x', `https://a.com/x?${ignoreArgument}`],
  ['https://a.com/x?sign=a~b%7e+c&empty', `https://a.com/x?sign=a~b%7e+c&empty&${ignoreArgument}`],
  ['https://a.com/x#?top', `https://a.com/x?${ignoreArgument}#?top`],
])('the ignore flag is added to %s and removed again without any other change', (plainUrl, markedUrl) => {
  expect(addURLIgnoreArg(plainUrl)).toBe(markedUrl);
  expect(addURLIgnoreArg(markedUrl)).toBe(markedUrl);
  expect(removeURLIgnoreArg(markedUrl)).toBe(plainUrl);
});

test('the ignore flag is removed from between two parameters, and a text that is no address stays unchanged', () => {
  expect(removeURLIgnoreArg(`https://a.com/?a=1&${ignoreArgument}&b=2`)).toBe('https://a.com/?a=1&b=2');
  expect([addURLIgnoreArg('no address'), removeURLIgnoreArg(`no ${ignoreArgument}`)]).toEqual([
    'no address',
    `no ${ignoreArgument}`,
  ]);
});
