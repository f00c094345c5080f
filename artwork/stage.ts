/** Parts of many animations: the bird with moving wings, headlines on ribbons, stars, confetti, beams of light. */
import { BIRD_SIZE, bird, MINT, type Mood } from './bird';
import { letters } from './letters';
import { lightPng } from './light';
import {
  type Key,
  type Layer,
  type Motion,
  type Placing,
  type Point,
  picture,
  pixels,
  scene,
} from './lottie';

export const COLORS = {
  ink: '#17393b',
  teal: '#2a777c',
  mint: '#47c6a2',
  mintPale: '#d8f5e8',
  sun: '#ffc84a',
  coral: '#ff7a59',
  sky: '#8fd3ea',
  paper: '#ffffff',
} as const;
export const PARTY_COLORS = [
  COLORS.sun,
  COLORS.coral,
  COLORS.mint,
  COLORS.sky,
  '#c9a4f0',
  COLORS.paper,
] as const;

const ACTOR_SIZE: Point = [320, 300];
const RAY_COUNT = 12;
const [BIRD_WIDTH] = BIRD_SIZE;
const LEFT_WING = `<path d="M52 118c-18 12-24 36-14 56 16-4 28-18 32-36z" fill="${MINT.wing}"/>`;

interface Acting extends Placing {
  mood?: Mood;
  /** How far the wings are raised, in degrees. */
  wings?: Motion<number>;
  /** What the bird wears or holds: SVG content for its square of 240 x 240 units. */
  with?: string;
}

/** The bird, which moves its wings. */
export function actor({ mood = 'awake', wings = 0, with: prop = '', ...placing }: Acting = {}): Layer {
  const rightWing = `<g transform="translate(${BIRD_WIDTH} 0) scale(-1 1)">${LEFT_WING}</g>`;
  return scene(
    [
      ...(prop ? [picture(prop, BIRD_SIZE)] : []),
      wing(LEFT_WING, [60, 126], wings),
      wing(
        rightWing,
        [180, 126],
        mapMotion(wings, turn => -turn),
      ),
      picture(bird(MINT, '', { mood, wings: 'none' }), BIRD_SIZE),
    ],
    ACTOR_SIZE,
    placing,
  );
}

function wing(drawing: string, shoulder: Point, turn: Motion<number>): Layer {
  const at: Point = [
    shoulder[0] + (ACTOR_SIZE[0] - BIRD_SIZE[0]) / 2,
    shoulder[1] + (ACTOR_SIZE[1] - BIRD_SIZE[1]) / 2,
  ];
  return picture(drawing, BIRD_SIZE, { anchor: shoulder, at, turn });
}

function mapMotion(motion: Motion<number>, change: (value: number) => number): Motion<number> {
  if (typeof motion === 'number') return change(motion);
  return motion.map(([frame, value, easing]): Key<number> => [frame, change(value), easing]);
}

/** Appears with a little bounce. */
export const popping = (from: number, length = 8, size = 100): Key<number>[] => [
  [from, 0, 'spring'],
  [from + length, size],
];

export interface Ribbon {
  color: string;
  shade: string;
}
export const RIBBONS = {
  sun: { color: COLORS.sun, shade: '#e09a10' },
  coral: { color: COLORS.coral, shade: '#c8452a' },
  sky: { color: '#6fb7e8', shade: '#3f7fb5' },
  mint: { color: COLORS.mint, shade: COLORS.teal },
} satisfies Record<string, Ribbon>;

/** A headline on a ribbon whose ends fold back. */
export function ribbon(headline: string, { color, shade }: Ribbon, placing: Placing = {}): Layer {
  const size = 58;
  const width = headline.length * size + 90;
  const middle = width / 2 + 44;
  return picture(
    `<path d="M0 34h84v74H0l22-37zM${width + 88} 34h-84v74h84l-22-37z" fill="${shade}"/>
    <rect x="44" y="8" width="${width}" height="86" rx="18" fill="${color}"/>
    <rect x="54" y="16" width="${width - 20}" height="10" rx="5" fill="#fff" opacity=".45"/>
    ${letters(headline, { size, at: [middle, 72], fill: '#fff', edge: { color: shade, width: 9 } })}`,
    [width + 88, 112],
    placing,
  );
}

const STAR = 'M0-20 5.6-7.2 19-6.2 8.8 2.8 12 16.2 0 9-12 16.2-8.8 2.8-19-6.2-5.6-7.2z';
const SPARK = 'M0-20C2-5 5-2 20 0 5 2 2 5 0 20-2 5-5 2-20 0-5-2-2-5 0-20z';

export const star = (color: string = COLORS.sun, placing: Placing = {}): Layer =>
  picture(
    `<path transform="translate(24 24)" d="${STAR}" fill="${color}" stroke="#fff" stroke-width="4" stroke-linejoin="round" paint-order="stroke"/>`,
    [48, 48],
    placing,
  );

/** Twinkles at each place in turn. */
export function sparkles(places: readonly Point[], { from = 0, until = 100, step = 5 } = {}): Layer[] {
  return places.map((at, index) => {
    const firstFrame = from + index * step;
    const twinkle: Key<number>[] = [];
    for (let frame = firstFrame; frame + 16 <= until; frame += 26) {
      twinkle.push([frame, 0, 'out'], [frame + 8, 60 + ((index * 37) % 60), 'in'], [frame + 16, 0, 'hold']);
    }
    const drawing = `<path transform="translate(20 20)" d="${SPARK}" fill="#fff7d6"/>`;
    return picture(drawing, [40, 40], { at, scale: twinkle.length > 0 ? twinkle : 0, turn: index * 9 });
  });
}

/** A seeded random number generator: the numbers, between 0 and 1, are the same in every build. */
export function createDice(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 16807) % 2147483647;
    return state / 2147483647;
  };
}

interface Burst {
  from: number;
  length: number;
  /** How far the pieces fly, sideways and up. */
  reach: Point;
  count?: number;
  seed?: number;
}

/** Paper flies up from a point, turns and sinks. */
export function confetti(at: Point, { from, length, reach, count = 18, seed = 7 }: Burst): Layer[] {
  const roll = createDice(seed);
  return Array.from({ length: count }, (_, index) => {
    const aside = (roll() * 2 - 1) * reach[0];
    const up = reach[1] * (0.45 + roll() * 0.55);
    const [width, height] = [10 + roll() * 12, 8 + roll() * 8];
    const color = PARTY_COLORS[index % PARTY_COLORS.length]!;
    const top: Point = [at[0] + aside * 0.8, at[1] - up];
    const drawing =
      index % 3 === 0
        ? `<circle cx="11" cy="11" r="${height / 2}" fill="${color}"/>`
        : `<rect width="${width}" height="${height}" rx="3" fill="${color}"/>`;
    return picture(drawing, [22, 22], {
      from,
      at: [
        [from, at, 'out'],
        [from + length * 0.4, top, 'in'],
        [from + length, [top[0] + aside * 0.3, top[1] + up * 1.1]],
      ],
      turn: [
        [from, 0, 'linear'],
        [from + length, (roll() * 2 - 1) * 720],
      ],
      opacity: [
        [from + length * 0.7, 100],
        [from + length, 0],
      ],
    });
  });
}

/** Rays of light, to turn slowly behind something good. */
export function beams(radius: number, placing: Placing, color = '#fff3c4'): Layer {
  const rays = lightPng(256, color, (distance, turn) => {
    const distanceFromRay = Math.abs((((turn / (2 * Math.PI)) * RAY_COUNT + RAY_COUNT) % 1) - 0.5);
    const edge = Math.min(1, Math.max(0, (0.21 - distanceFromRay) * 24 * distance + 0.5));
    return 0.75 * edge * Math.min(1, (1 - distance) / 0.85);
  });
  return pixels(rays, [radius * 2, radius * 2], placing);
}
