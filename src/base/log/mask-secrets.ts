/**
 * Logs are uploaded, and other people read them. With a token, a ticket or a signature they could act for the student,
 * so the values behind names like these are masked. So is the parents' telephone number.
 */
const SECRET_NAMES =
  '(?:[\\w-]*(?:token|ticket|secret|signature|password|passwd|pwd|session(?:id|key)?)|jwt|authorization|auth_?key|sign|' +
  'secsign|connSign|cookie|tel|phone|mobile)';
const MASKED_VALUE = '$1***';
/** An address may itself be an argument of another one, and then be encoded. */
const SECRET_IN_ADDRESS = new RegExp(
  `((?:[?&]|%3F|%26)${SECRET_NAMES}(?:=|%3D))(?:(?!%26|%23)[^&#"'\\\\\\s])*`,
  'gi',
);
/** Also in records that travel as text within others. Quotes are escaped there and, by some services, slashes. */
const SECRET_IN_JSON = new RegExp(
  `("${SECRET_NAMES}\\\\*"\\s*:\\s*\\\\*")[^"\\\\]*(?:\\\\+[^"\\\\]+)*`,
  'gi',
);
/** Short numbers are flags, such as "sign":1. The mask gets quotes, so that programs can still read the record. */
const SECRET_NUMBER_IN_JSON = new RegExp(`("${SECRET_NAMES}(\\\\*")\\s*:\\s*)\\d{4,}`, 'gi');
/** The body of a form. */
const SECRET_IN_FORM = /\b((?:secsign|authKey)=)[^&"\\\s]*/g;

/** A value as text for the log. */
export function maskSecrets(value: unknown): string {
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? String(value));
  return maskSecretsInAddresses(text)
    .replace(SECRET_IN_JSON, MASKED_VALUE)
    .replace(SECRET_NUMBER_IN_JSON, '$1$2***$2')
    .replace(SECRET_IN_FORM, MASKED_VALUE);
}

/** Masks only what is part of an address: the fields of a report must stay as they are. */
export const maskSecretsInAddresses = (text: string): string => text.replace(SECRET_IN_ADDRESS, MASKED_VALUE);
