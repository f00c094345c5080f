/** The drawn digits from 0 to 9. Their names are known to the service. */
export const DIGIT_FILES: readonly string[] = [
  '1d75d5b3',
  '03d51c5a',
  '0c3988ed',
  'ed29df0a',
  'ba7dbe74',
  '6b8bf095',
  '42cece56',
  '4bb3d984',
  '0982a80d',
  '8e689edc',
].map((code, digit) => `icon_${digit}-${code}.svg`);
