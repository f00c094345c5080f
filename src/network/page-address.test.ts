import { expect, test } from 'vitest';
import { classifyAddress, restorePageAddress } from './page-address';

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

test.each([
  ['vedozeroz:/static/ui/a.html#/menu', 'vedozeroz://static/ui/a.html#/menu'],
  ['vedozeroz:\\static\\ui/a.html?p=C:\\x', 'vedozeroz://static/ui/a.html?p=C:\\x'],
  ['vedozeroz://static/a.html', 'vedozeroz://static/a.html'],
  ['C:\\static\\a.html', 'C:\\static\\a.html'],
])('%s is loaded as %s', (address, restored) => {
  expect(restorePageAddress(address)).toBe(restored);
});
