/** Telephone numbers of students leave the page scrambled when the service says so. */
import { md5 } from 'js-md5';
import { parsed } from '../../../src/vocabulary/parsed';
import { recordOf } from '../../native/record-of';
import { type Fields, isRecord } from '../records';

const MOBILE = /^1(3\d|4[579]|5[0-35-9]|66|7[35-8]|8\d|9[189])\d{8}$/;
/** No secret, as every page carries it: it keeps the numbers out of lists of digests that others have made. */
const KEY = 'velmora-mobile';

export const dataMasker = {
  /** A piece for each digit. The same number always looks the same, so that a student's records stay together. */
  encryptCol(text: string): string {
    const number = text.trim();
    if (!MOBILE.test(number)) return text;
    const digest = md5.hmac(KEY, number);
    return [...number].map((_digit, place) => digest.slice(2 * place, 2 * place + 2)).join('_');
  },
};

/** The record with every number in it scrambled, also those in texts that hold a record as JSON. */
export const recEncode = (record: Fields): Fields =>
  recordOf(Object.entries(record).map(([name, value]) => [name, masked(value)]));

function masked(value: unknown): unknown {
  if (isRecord(value)) return recEncode(value);
  if (typeof value !== 'string') return value;
  const inner = parsed<unknown>(value, undefined);
  return isRecord(inner) ? JSON.stringify(recEncode(inner)) : dataMasker.encryptCol(value);
}
