import { expect, test } from 'vitest';
import { readDocumentHeaders } from './document-headers';

const TOO_LONG = String(33 * 1024 * 1024);

test.each([
  ['shown', 'Content-Type', 'text/html; charset=utf-8'],
  ['shown', 'Content-Type', 'application/problem+json'],
  ['shown', 'Content-Disposition', 'attachments; filename=a.html'],
  ['saved', 'Content-Disposition', ' Attachment; filename=a.html'],
  ['saved', 'Content-Type', 'application/zip'],
  ['saved', 'Content-Type', 'application/pdf'],
  ['saved', 'Content-Length', TOO_LONG],
])('a document is %s with the header %s: %s', (outcome, name, value) => {
  expect(readDocumentHeaders(200, [{ name, value }]).isSaved).toBe(outcome === 'saved');
});

test('an address is read as browsers read it, and only in a redirect', () => {
  const headers = [{ name: 'location', value: '\0 brask://\tlesson/\r\n1' }];
  expect([302, 200].map(status => readDocumentHeaders(status, headers).redirectTarget)).toEqual([
    'brask://lesson/1',
    '',
  ]);
});
