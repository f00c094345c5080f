/** The awards for the four titles. A higher one has more feathers, stars and confetti; from the third on, a crown. */
import { animation, type Key, type Layer, type Point, picture, repeated } from './lottie';
import { crown } from './props';
import { actor, beams, confetti, popping, sparkles, star } from './stage';

interface Metal {
  light: string;
  dark: string;
  glow: string;
}
const METALS: readonly Metal[] = [
  { light: '#7fe0c3', dark: '#2a8f74', glow: '#d8f5e8' },
  { light: '#9fd0f5', dark: '#3f7fb5', glow: '#e3f3ff' },
  { light: '#ffd75e', dark: '#d98e07', glow: '#fff3c4' },
  { light: '#d3a6ff', dark: '#7a3fc0', glow: '#f3e6ff' },
];
const SIZE: Point = [800, 720];
const MIDDLE: Point = [400, 412];
const END_FRAME = 91;

function shield({ light, dark }: Metal): string {
  return `<path d="M150 8c40 26 84 34 130 34v120c0 84-58 130-130 168C78 292 20 246 20 162V42c46 0 90-8 130-34z" fill="${dark}"/>
    <path d="M150 28c36 22 72 30 112 31v102c0 72-48 112-112 147C86 273 38 233 38 161V59c40-1 76-9 112-31z" fill="${light}"/>
    <path d="M150 28c36 22 72 30 112 31v102c0 72-48 112-112 147z" fill="#fff" opacity=".18"/>`;
}

/** Draws the feathers of the left wing. The right wing is its mirror image. */
function feathers({ light, dark }: Metal, count: number): string {
  const paths = Array.from(
    { length: count },
    (_, index) =>
      `<path transform="rotate(${index * 22 - 26} 190 120)" d="M190 120C130 84 70 92 ${20 + index * 16} 128c50 26 116 24 170 4z" fill="${index % 2 ? light : '#fff'}" stroke="${dark}" stroke-width="5"/>`,
  );
  return paths.join('');
}

function wing(metal: Metal, level: number, side: -1 | 1): Layer {
  const drawing = feathers(metal, level + 1);
  const flap: Key<number>[] = repeated([-6 * side, 5 * side], { from: 14, until: END_FRAME, step: 13 });
  const mirrored = side < 0 ? drawing : `<g transform="translate(200 0) scale(-1 1)">${drawing}</g>`;
  return picture(mirrored, [200, 260], {
    anchor: [side < 0 ? 190 : 10, 120],
    at: [MIDDLE[0] + side * 96, MIDDLE[1] - 20],
    scale: popping(8, 12),
    turn: [[8, side * 40, 'out'], ...flap],
  });
}

export function titleAward(level: 1 | 2 | 3 | 4) {
  const metal = METALS[level - 1]!;
  const stars = Array.from({ length: level }, (_, index): Layer => {
    const aside = index - (level - 1) / 2;
    return star('#ffe07a', {
      at: [MIDDLE[0] + aside * 62, MIDDLE[1] + 166 - Math.abs(aside) * 16],
      scale: popping(22 + index * 5, 8, 150),
    });
  });
  const sparklePlaces: Point[] = [
    [190, 260],
    [620, 250],
    [150, 460],
    [660, 470],
    [280, 640],
    [540, 630],
  ];
  const turning: Key<number>[] = [
    [0, 0, 'linear'],
    [END_FRAME, 60],
  ];
  return animation({ size: SIZE, rate: 25, frames: [0, END_FRAME] }, [
    ...confetti(MIDDLE, { from: 10, length: 60, reach: [360, 260], count: 10 + level * 5 }),
    ...sparkles(sparklePlaces, { from: 16, until: END_FRAME }),
    ...stars,
    ...(level > 2
      ? [
          picture(crown(60, 50), [120, 90], {
            at: [
              [18, [400, 120], 'spring'],
              [30, [400, 262]],
            ],
            scale: level === 4 ? 120 : 90,
            from: 18,
          }),
        ]
      : []),
    actor({
      mood: 'cheering',
      wings: repeated([90, 125], { from: 14, until: END_FRAME, step: 6 }),
      at: [400, 404],
      scale: popping(6, 12, 84),
    }),
    picture(shield(metal), [300, 340], { at: MIDDLE, scale: popping(0, 12) }),
    wing(metal, level, -1),
    wing(metal, level, 1),
    // They fade before the drawing's lower edge, which would cut them off.
    beams(SIZE[1] - MIDDLE[1], { at: MIDDLE, turn: turning, scale: popping(2, 14) }, metal.glow),
  ]);
}
