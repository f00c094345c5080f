/** Headlines as outlines, so that they look the same whatever fonts a computer has. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { create, type Font } from 'fontkit';

const require = createRequire(import.meta.url);
const loadedFonts = new Map<string, Font>();

interface Lettering {
  size: number;
  /** The horizontal centre of the text, and its baseline. */
  at: readonly [x: number, y: number];
  fill: string;
  edge?: { color: string; width: number };
  family?: 'zcool-kuaile' | 'poetsen-one';
}

export function letters(line: string, { size, at, fill, edge, family = 'zcool-kuaile' }: Lettering): string {
  let width = 0;
  const outlines = [...line].map(character => {
    const font = loadFont(character, family);
    const glyph = font.glyphForCodePoint(character.codePointAt(0)!);
    const scale = size / font.unitsPerEm;
    const path = glyph.path.scale(scale, -scale).translate(width, 0).toSVG();
    width += glyph.advanceWidth * scale;
    return path.replace(/\d+\.\d+/g, number => String(Math.round(Number(number) * 10) / 10));
  });
  const stroke = edge
    ? ` stroke="${edge.color}" stroke-width="${edge.width}" stroke-linejoin="round" paint-order="stroke"`
    : '';
  return `<path transform="translate(${at[0] - width / 2} ${at[1]})" fill="${fill}"${stroke} d="${outlines.join('')}"/>`;
}

/** Loads the part of the font that has this character: a font comes in several files, each for some Unicode ranges. */
function loadFont(character: string, family: string): Font {
  const folder = dirname(require.resolve(`@fontsource/${family}/package.json`));
  const rangesByPart: Record<string, string> = JSON.parse(readFileSync(join(folder, 'unicode.json'), 'utf8'));
  const code = character.codePointAt(0)!;
  const partName = Object.keys(rangesByPart).find(name => isInRanges(code, rangesByPart[name]!));
  if (!partName) throw new Error(`The font has no "${character}"`);
  const fontPath = join(folder, `files/${family}-${partName.replace(/[[\]]/g, '')}-400-normal.woff`);
  const loadedFont = loadedFonts.get(fontPath);
  if (loadedFont) return loadedFont;
  const font = create(readFileSync(fontPath)) as Font;
  loadedFonts.set(fontPath, font);
  return font;
}

/** `ranges` is a list such as "U+4e00,U+4f00-4fff". */
function isInRanges(code: number, ranges: string): boolean {
  return ranges.split(',').some(range => {
    const [first, last = first] = range
      .slice(2)
      .split('-')
      .map(digits => Number.parseInt(digits, 16));
    return code >= first! && code <= last!;
  });
}
