import type { GrowingText } from './growing-text';

/** How many pieces of a long text may be underway at a time, so that other messages get through between them. */
export const PIECES_AT_ONCE = 8;
/** Tells the page that another piece can follow. */
export const PIECE_TAKEN = '';

export interface TextPieces {
  /** Cuts a text, which is given in parts, into pieces. The parts are not joined first, which would copy them. */
  cut(texts: string[]): string[];
  /** Returns the whole text with its last piece, and before that nothing. */
  makeJoiner(growingText?: Pick<GrowingText, keyof GrowingText>): (piece: string) => string | null;
}

/**
 * Cuts long texts into pieces and joins them again. The engine takes ten times as long for a text of a megabyte as
 * for the same text in pieces, and it already delivers the first pieces while the next ones are sent. Pages get this
 * function as text, so it uses nothing from this module.
 */
export function makeTextPieces(): TextPieces {
  const PIECE_LENGTH = 16 * 1024;
  const WHOLE = '.';
  /**
   * Begins a text and tells its length. Without this mark, a text that broke off because its page has navigated would
   * become the beginning of the next one.
   */
  const FIRST = '(';
  const MIDDLE = '+';
  const LAST = ')';
  /** The same as a `GrowingText`, for pages: they have no buffers outside of the heap. */
  const makePlainText = () => {
    let text = '';
    return {
      begin: () => {
        text = '';
      },
      add: (piece: string) => {
        text += piece;
      },
      take() {
        const result = text;
        text = '';
        return result;
      },
    };
  };
  return {
    cut(texts) {
      const length = texts.reduce((sum, text) => sum + text.length, 0);
      if (length <= PIECE_LENGTH) return [WHOLE + texts.join('')];
      const pieces = [`${FIRST}${length}`];
      for (const text of texts) {
        for (let start = 0; start < text.length; start += PIECE_LENGTH) {
          pieces.push(MIDDLE + text.slice(start, start + PIECE_LENGTH));
        }
      }
      pieces.push(LAST);
      return pieces;
    },
    makeJoiner(growingText = makePlainText()) {
      return piece => {
        const kind = piece[0];
        const text = piece.slice(1);
        if (kind === WHOLE) return text;
        if (kind === FIRST) growingText.begin(Number(text));
        else growingText.add(text);
        return kind === LAST ? growingText.take() : null;
      };
    },
  };
}

export const textPieces = makeTextPieces();
