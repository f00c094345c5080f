import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { decodedBase64 } from './base64';

test('a large text in lines becomes the bytes that it stands for, as often as it is asked', () => {
  const bytes = randomBytes(2_500_001);
  const lines = bytes.toString('base64').replace(/.{76}/g, '$&\r\n');
  const decoded = decodedBase64(lines);
  for (const pieces of [[...decoded], [...decoded]]) expect(bytes.equals(Buffer.concat(pieces))).toBe(true);
});
