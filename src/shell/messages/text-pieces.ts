/** So many pieces of a long text are on their way at a time: what others have to say gets through between them. */
export const PIECES_AT_ONCE = 8;
/** Tells the page that another piece can follow. */
export const PIECE_TAKEN = '';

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
  const WHOLE = '.';
  // A text that breaks off, since its page has gone on, must not become the beginning of the next one.
  const FIRST = '(';
  const MIDDLE = '+';
  const LAST = ')';
  return {
    cut(text) {
      if (text.length <= LENGTH) return [WHOLE + text];
      const pieces = [FIRST + text.slice(0, LENGTH)];
      let start = LENGTH;
      for (; text.length - start > LENGTH; start += LENGTH) {
        pieces.push(MIDDLE + text.slice(start, start + LENGTH));
      }
      pieces.push(LAST + text.slice(start));
      return pieces;
    },
    joiner() {
      let before = '';
      return piece => {
        const kind = piece[0];
        const text = kind === FIRST || kind === WHOLE ? piece.slice(1) : before + piece.slice(1);
        const isWhole = kind === LAST || kind === WHOLE;
        before = isWhole ? '' : text;
        return isWhole ? text : null;
      };
    },
  };
}

export const textPieces = makeTextPieces();
