/**
 * Logs are uploaded, and other people read them. With a token, a ticket or a signature they could act for the student,
 * so the values behind names like these are masked. So is the parents' telephone number.
 */
const NAMES =
  '(?:[\\w-]*(?:token|ticket|secret|signature|password|passwd|pwd|session(?:id|key)?)|jwt|authorization|auth_?key|sign|' +
  'secsign|connSign|cookie|tel|phone|mobile)';
const HIDDEN = '$1***';
/** An address may itself be an argument of another one, and then be encoded. */
const IN_ADDRESS = new RegExp(`((?:[?&]|%3F|%26)${NAMES}(?:=|%3D))(?:(?!%26|%23)[^&#"'\\\\\\s])*`, 'gi');
/** Also in records that travel as text within others. Quotes are escaped there and, by some services, slashes. */
const AS_MEMBER = new RegExp(`("${NAMES}\\\\*"\\s*:\\s*\\\\*")[^"\\\\]*(?:\\\\+[^"\\\\]+)*`, 'gi');
/** Short numbers are flags, such as "sign":1. The mask gets quotes, so that programs can still read the record. */
const AS_NUMBER = new RegExp(`("${NAMES}(\\\\*")\\s*:\\s*)\\d{4,}`, 'gi');
/** The body of a form. */
const IN_FORM = /\b((?:secsign|authKey)=)[^&"\\\s]*/g;

/** A value as text for the log. */
export function masked(value: unknown): string {
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? String(value));
  return maskedAddresses(text)
    .replace(AS_MEMBER, HIDDEN)
    .replace(AS_NUMBER, '$1$2***$2')
    .replace(IN_FORM, HIDDEN);
}

/** Masks only what is part of an address: the fields of a report must stay as they are. */
export const maskedAddresses = (text: string): string => text.replace(IN_ADDRESS, HIDDEN);
