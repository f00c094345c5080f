import { expect, test } from 'vitest';
import { nameFromResponse } from './file-names';

/** As the HTTP client hands on a header with letters beyond Latin ones. */
const toLatin1 = (text: string) => Buffer.from(text).toString('latin1');

test.each([
  ["attachment; filename=x.pdf; filename*=UTF-8''%E7%AC%94%E8%AE%B0.pdf", '笔记.pdf'],
  ["attachment; filename*=UTF-8'zh-CN'%E7%AC%94%E8%AE%B0.pdf ; filename=x.pdf", '笔记.pdf'],
  ['attachment; filename = "x.pdf"', 'x.pdf'],
  ['attachment; filename="%E7%AC%94%E8%AE%B0.pdf"', '笔记.pdf'],
  [toLatin1('attachment; filename=笔记.pdf'), '笔记.pdf'],
  ['attachment; filename="100%.pdf"', '100%.pdf'],
  ['attachment; filename="../x.pdf"', '第1课.pdf'],
  ['', '第1课.pdf'],
])('a file with the Content-Disposition %j is saved as %j', (disposition, name) =>
  expect(nameFromResponse(disposition, 'https://h/a/%E7%AC%AC1%E8%AF%BE.pdf?k=1')).toBe(name),
);
