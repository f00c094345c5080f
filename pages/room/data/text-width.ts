/** Widths of texts in cells: a Latin letter takes one, a Chinese character two. */
const isNarrow = (unit: number) => unit <= 0xff || (unit >= 0xff61 && unit <= 0xff9f);
const isHighSurrogate = (unit: number) => unit >= 0xd800 && unit <= 0xdbff;
const isLowSurrogate = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff;

/** Counts the text's 16-bit units, so a character outside the basic plane takes four cells. */
export function displayWidth(text: string): number {
  let width = 0;
  for (let index = 0; index < text.length; index++) width += isNarrow(text.charCodeAt(index)) ? 1 : 2;
  return width;
}

/** The part of the text between two widths, with "..." where the text is wider than `to`. */
export function clipByDisplayWidth(text: string, from: number, to?: number): string {
  if (typeof text !== 'string') return '';
  const textWidth = displayWidth(text);
  const maxWidth = to ?? textWidth;
  let width = 0;
  let clipped = '';
  let lastIndex = -1;
  for (let index = 0; index < text.length; index++) {
    width += displayWidth(text[index]!);
    if (width < from || width > maxWidth) continue;
    clipped += text[index];
    lastIndex = index;
  }
  const isCutInTwo =
    lastIndex >= 0 &&
    isHighSurrogate(text.charCodeAt(lastIndex)) &&
    isLowSurrogate(text.charCodeAt(lastIndex + 1));
  if (isCutInTwo) clipped += text[lastIndex + 1];
  return textWidth > maxWidth ? `${clipped}...` : clipped;
}
