const PIECE = 1024 * 1024;
const FOREIGN = /[^\w+/-]+/g;

/** What a Base64 text stands for, piece by piece: whoever writes a large one lets others have their turn in between. */
export function decodedBase64(text: string): Iterable<Uint8Array> {
  return {
    *[Symbol.iterator]() {
      // Four letters are three bytes; line breaks and the like are none.
      let rest = '';
      for (let start = 0; start < text.length; start += PIECE) {
        const letters = rest + text.slice(start, start + PIECE).replace(FOREIGN, '');
        const end = letters.length - (letters.length % 4);
        rest = letters.slice(end);
        yield Buffer.from(letters.slice(0, end), 'base64');
      }
      yield Buffer.from(rest, 'base64');
    },
  };
}
