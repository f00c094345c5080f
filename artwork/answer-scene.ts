/** Short scenes that repeat without end: the bird behind a sheet of paper on which the page writes. */
import { type Layer, type Motion, type Placing, type Point, picture, repeated } from './lottie';
import { actor, beams, COLORS, RIBBONS, ribbon } from './stage';

/** The first and last frame of a seamless loop: at `until` everything is back where it was at `from`. */
export interface Loop {
  from: number;
  until: number;
}

/** Moves from `start` to `end` and back, once in each loop. */
export function swaying<Value>(start: Value, end: Value, { from, until }: Loop): Motion<Value> {
  return repeated([start, end], { from, until, step: (until - from) / 2 }) as Motion<Value>;
}

export const paper = ([width, height]: Point, edge: string, placing: Placing): Layer =>
  picture(
    `<rect width="${width}" height="${height}" rx="44" fill="${edge}"/><rect x="9" y="9" width="${width - 18}" height="${height - 24}" rx="36" fill="#fffdf4"/>
    <path d="M40 ${height - 32}q${width / 4 - 20}-30 ${width / 2 - 40} 0t${width / 2 - 40} 0" fill="none" stroke="${edge}" stroke-width="5" stroke-linecap="round" opacity=".22"/>`,
    [width, height],
    placing,
  );

export function balloon(color: string, placing: Placing): Layer {
  const drawing = `<path d="M50 118q-12 30 4 52t-4 48" fill="none" stroke="#fff" stroke-width="4" stroke-linecap="round" opacity=".8"/>
    <path d="M50 112l-9 14h18z" fill="${color}"/><ellipse cx="50" cy="60" rx="44" ry="54" fill="${color}"/><ellipse cx="34" cy="38" rx="9" ry="14" fill="#fff" opacity=".55" transform="rotate(24 34 38)"/>`;
  return picture(drawing, [100, 222], { anchor: [50, 210], ...placing });
}

export const cloud = (placing: Placing): Layer =>
  picture(
    '<g fill="#fff"><circle cx="38" cy="50" r="28"/><circle cx="80" cy="36" r="36"/><circle cx="122" cy="52" r="26"/><rect x="12" y="50" width="136" height="28" rx="14"/></g>',
    [160, 80],
    placing,
  );

interface Scene {
  size: Point;
  loop: Loop;
  headline: string;
  look: keyof typeof RIBBONS;
  acting: Parameters<typeof actor>[0];
  /** Where the ribbon stands; the paper hangs from it. */
  ribbonY: number;
  paperSize: Point;
}

/** Returns a scene's layers, the front one first. Those in `backdrop` lie behind the bird and in front of the beams. */
export function answerScene(
  { size: [width, height], loop, headline, look, acting, ribbonY, paperSize }: Scene,
  backdrop: readonly Layer[],
): Layer[] {
  const middle = width / 2;
  const { from, until } = loop;
  const feet = ribbonY - 108;
  return [
    ribbon(headline, RIBBONS[look], { at: [middle, ribbonY], scale: swaying(100, 103, loop) }),
    paper(paperSize, RIBBONS[look].color, { at: [middle, ribbonY + paperSize[1] / 2 - 4] }),
    actor({ at: swaying<Point>([middle, feet], [middle, feet - 12], loop), ...acting }),
    ...backdrop,
    // The beams look the same after a twelfth of a turn.
    beams(
      Math.min(width, height) / 2,
      {
        at: [middle, feet],
        turn: [
          [from, 0, 'linear'],
          [until, 30],
        ],
      },
      COLORS.paper,
    ),
  ];
}
