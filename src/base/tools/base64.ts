const PIECE_LENGTH = 1024 * 1024;
const NON_BASE64_CHARACTERS = /[^\w+/-]+/g;

/** The Base64 text of a picture that a page gives as a data URL of any type, or as bare Base64 text. */
export const base64OfPicture = (text: string): string => text.replace(/^data:image\/[^,]+;base64,/, '');

/** Decodes a Base64 text piece by piece, so that a caller can let other work run between the pieces of a large one. */
export function decodeBase64(text: string): Iterable<Uint8Array> {
  return {
    *[Symbol.iterator]() {
      // Four letters stand for three bytes. Line breaks and the like are skipped.
      let remainder = '';
      for (let start = 0; start < text.length; start += PIECE_LENGTH) {
        const letters =
          remainder + text.slice(start, start + PIECE_LENGTH).replace(NON_BASE64_CHARACTERS, '');
        const end = letters.length - (letters.length % 4);
        remainder = letters.slice(end);
        yield Buffer.from(letters.slice(0, end), 'base64');
      }
      yield Buffer.from(remainder, 'base64');
    },
  };
}
