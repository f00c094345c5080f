import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { decodeBase64 } from './base64';

test('decodeBase64 decodes a large text with line breaks, and can be iterated more than once', () => {
  const bytes = randomBytes(2_500_001);
  const lines = bytes.toString('base64').replace(/.{76}/g, '$&\r\n');
  const decoded = decodeBase64(lines);
  for (const pieces of [[...decoded], [...decoded]]) expect(bytes.equals(Buffer.concat(pieces))).toBe(true);
});
