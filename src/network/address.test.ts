import { expect, test } from 'vitest';
import { classifyAddress } from './address';

test.each([
  ['HTTPS://h/a.html', 'page'],
  ['vedozeroz://static/a.html', 'page'],
  ['qelliveprotocol://c/a.html', 'page'],
  ['file:///C:/pages/home', 'file'],
  ['C:\\pages\\home', 'file'],
  ['/Users/u/httpdocs/a.html', 'file'],
  ['httpdns/a.html', 'file'],
])('%s is a %s', (address, kind) => {
  expect(classifyAddress(address)).toBe(kind);
});
