import { expect, test } from 'vitest';
import { addFrameAncestor, allowsFramingBy } from './framing';

const SHOP_URL = 'https://shop.test/';
const BANK_URL = 'https://pay.bank.test/';

test.each<[name: string, value: string, around: string[], isAllowed: boolean]>([
  ['X-Frame-Options', 'DENY', [BANK_URL], false],
  ['X-Frame-Options', 'SAMEORIGIN', [BANK_URL, SHOP_URL], false],
  ['X-Frame-Options', 'sameorigin', [BANK_URL], true],
  ['Content-Security-Policy', "img-src *; frame-ancestors 'none'", [BANK_URL], false],
  ['Content-Security-Policy', "frame-ancestors 'self' https://*.shop.test", [SHOP_URL], false],
  ['Content-Security-Policy', "frame-ancestors 'self' https://shop.test", [BANK_URL, SHOP_URL], true],
  ['Content-Security-Policy', 'frame-ancestors https:', [SHOP_URL], true],
  ['Content-Security-Policy', 'frame-ancestors http://shop.test', [SHOP_URL], true],
  ['Content-Security-Policy', 'frame-ancestors', [SHOP_URL], false],
  ['Content-Security-Policy', 'frame-ancestors *, frame-ancestors *.bank.test', [SHOP_URL], false],
])('with "%s: %s", a bank lets %j show it: %s', (name, value, framingUrls, isAllowed) => {
  expect(allowsFramingBy([{ name, value }], BANK_URL, framingUrls)).toBe(isAllowed);
});

test("the window's page may frame a document, and nobody else gains that", () => {
  const windowUrl = 'http://window.test/';
  const headers = addFrameAncestor(windowUrl, [
    { name: 'X-Frame-Options', value: 'SAMEORIGIN, SAMEORIGIN' },
    { name: 'Content-Security-Policy', value: 'report-uri /frame-ancestors' },
  ]);
  expect([windowUrl, BANK_URL, SHOP_URL].map(page => allowsFramingBy(headers, BANK_URL, [page]))).toEqual([
    true,
    true,
    false,
  ]);
});
