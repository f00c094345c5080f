import { expect, test } from 'vitest';
import { allowsFramingBy, frameableIn } from './framing';

const SHOP = 'https://shop.test/';
const BANK = 'https://pay.bank.test/';

test.each<[name: string, value: string, around: string[], isAllowed: boolean]>([
  ['X-Frame-Options', 'DENY', [BANK], false],
  ['X-Frame-Options', 'SAMEORIGIN', [BANK, SHOP], false],
  ['X-Frame-Options', 'sameorigin', [BANK], true],
  ['Content-Security-Policy', "img-src *; frame-ancestors 'none'", [BANK], false],
  ['Content-Security-Policy', "frame-ancestors 'self' https://*.shop.test", [SHOP], false],
  ['Content-Security-Policy', "frame-ancestors 'self' https://shop.test", [BANK, SHOP], true],
  ['Content-Security-Policy', 'frame-ancestors https:', [SHOP], true],
  ['Content-Security-Policy', 'frame-ancestors http://shop.test', [SHOP], true],
  ['Content-Security-Policy', 'frame-ancestors', [SHOP], false],
  ['Content-Security-Policy', 'frame-ancestors *, frame-ancestors *.bank.test', [SHOP], false],
])('with "%s: %s", a bank lets %j show it: %s', (name, value, around, isAllowed) => {
  expect(allowsFramingBy([{ name, value }], BANK, around)).toBe(isAllowed);
});

test("the window's page may frame a document, and nobody else gains that", () => {
  const window = 'http://window.test/';
  const headers = frameableIn(window, [
    { name: 'X-Frame-Options', value: 'SAMEORIGIN, SAMEORIGIN' },
    { name: 'Content-Security-Policy', value: 'report-uri /frame-ancestors' },
  ]);
  expect([window, BANK, SHOP].map(page => allowsFramingBy(headers, BANK, [page]))).toEqual([
    true,
    true,
    false,
  ]);
});
