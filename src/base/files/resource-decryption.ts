import { createDecipheriv } from 'node:crypto';

const KEY_SIZE = 8;

/**
 * Decrypts a downloaded resource, Base64 in and out: DES in ECB mode. Today's OpenSSL has only the triple form, which
 * with one key three times over is the same.
 */
export function deCryptoDEC(content: string, key: string): string {
  const single = Buffer.alloc(KEY_SIZE);
  single.set(Buffer.from(key, 'utf8').subarray(0, KEY_SIZE));
  const decipher = createDecipheriv('des-ede3-ecb', Buffer.concat([single, single, single]), null);
  return Buffer.concat([decipher.update(content, 'base64'), decipher.final()]).toString('base64');
}
