export interface TextPieces {
  cut(text: string): string[];
  /** Answers the whole text with its last piece, and before that nothing. */
  joiner(): (piece: string) => string | null;
}

/**
 * The engine takes ten times as long for a text of a megabyte as for the same text in pieces, which it also hands on
 * while the next ones come. Pages get this function as text, so it uses nothing from this module.
 */
export function makeTextPieces(): TextPieces {
  const LENGTH = 16 * 1024;
  const MORE = '+';
  const LAST = '.';
  return {
    cut(text) {
      const pieces = [];
      let start = 0;
      for (; text.length - start > LENGTH; start += LENGTH) {
        pieces.push(MORE + text.slice(start, start + LENGTH));
      }
      pieces.push(LAST + text.slice(start));
      return pieces;
    },
    joiner() {
      let before = '';
      return piece => {
        const text = before + piece.slice(1);
        const isWhole = piece.startsWith(LAST);
        before = isWhole ? '' : text;
        return isWhole ? text : null;
      };
    },
  };
}

export const textPieces = makeTextPieces();
