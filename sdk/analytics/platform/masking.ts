/** Masks students' telephone numbers in records, if the service asks for it. */
import { md5 } from 'js-md5';
import { parseJson } from '../../../src/vocabulary/parse-json';
import { recordOf } from '../../native/record-of';
import { type Fields, isRecord } from '../records';

const MOBILE_PATTERN = /^1(3\d|4[579]|5[0-35-9]|66|7[35-8]|8\d|9[189])\d{8}$/;
/** Every page contains this key, so it is no secret: it only makes precomputed tables of digests useless. */
const HMAC_KEY = 'velmora-mobile';

export const dataMasker = {
  /**
   * Replaces each digit of a mobile number by a piece of the number's digest; other texts stay as they are. The same
   * number always gives the same result, so that a student's records can be matched.
   */
  encryptCol(text: string): string {
    const number = text.trim();
    if (!MOBILE_PATTERN.test(number)) return text;
    const digest = md5.hmac(HMAC_KEY, number);
    return [...number].map((_digit, index) => digest.slice(2 * index, 2 * index + 2)).join('_');
  },
};

/** The record with all its mobile numbers masked, also those in nested records and in records written as JSON. */
export const recEncode = (record: Fields): Fields =>
  recordOf(Object.entries(record).map(([name, value]) => [name, maskValue(value)]));

function maskValue(value: unknown): unknown {
  if (isRecord(value)) return recEncode(value);
  if (typeof value !== 'string') return value;
  const inner = parseJson<unknown>(value, undefined);
  return isRecord(inner) ? JSON.stringify(recEncode(inner)) : dataMasker.encryptCol(value);
}
