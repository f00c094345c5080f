/** Cleans a typed or copied number, which may have full-width digits, blanks, hyphens and the country's code. */
export const digitsOf = (text: string): string => text.normalize('NFKC').replace(/\D/g, '');

export function telOf(text: string): string {
  const digits = digitsOf(text);
  return digits.length > 11 ? digits.replace(/^(00)?86/, '') : digits;
}
