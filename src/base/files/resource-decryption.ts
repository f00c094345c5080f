import { createDecipheriv } from 'node:crypto';

const KEY_SIZE = 8;

/**
 * Decrypts a downloaded resource, Base64 in and out. It is encrypted by DES in ECB mode. Today's OpenSSL has only
 * triple DES, which is the same as DES when all three keys are equal.
 */
export function deCryptoDEC(content: string, key: string): string {
  const singleKey = Buffer.alloc(KEY_SIZE);
  singleKey.set(Buffer.from(key, 'utf8').subarray(0, KEY_SIZE));
  const decipher = createDecipheriv('des-ede3-ecb', Buffer.concat([singleKey, singleKey, singleKey]), null);
  return Buffer.concat([decipher.update(content, 'base64'), decipher.final()]).toString('base64');
}
