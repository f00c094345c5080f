/**
 * The boards that give the student feedback on an answer. In the middle of the large ones the page writes the reward,
 * the way to the next title and a line of text, so they are dark and empty there.
 */
import type { Mood } from './bird';
import { letters } from './letters';
import { animation, type Key, type Layer, type Point, picture, repeated } from './lottie';
import { actor, COLORS, confetti, popping, RIBBONS, ribbon, sparkles } from './stage';

interface Feedback {
  headline: string;
  mood: Mood;
  look: keyof typeof RIBBONS;
  /** Adds confetti, flapping wings and, on a large board, blinking lamps. */
  isParty?: boolean;
  /** What the bird wears or holds. */
  with?: string;
}

const STAGE_SIZE: Point = [1280, 720];
const BOARD_SIZE: Point = [676, 440];
const SMALL_BOARD_SIZE: Point = [640, 237];

function board([width, height]: Point, edge: string): string {
  return `<defs><linearGradient id="board" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="#2f8186"/><stop offset="1" stop-color="#164a50"/></linearGradient>
    <clipPath id="inside"><rect x="14" y="14" width="${width - 28}" height="${height - 28}" rx="40"/></clipPath></defs>
    <rect width="${width}" height="${height}" rx="54" fill="${edge}"/><rect x="6" y="5" width="${width - 12}" height="${height - 20}" rx="48" fill="#fff" opacity=".35"/>
    <rect x="14" y="14" width="${width - 28}" height="${height - 28}" rx="40" fill="url(#board)"/>
    <g clip-path="url(#inside)" fill="#fff" opacity=".06"><path d="M0 ${height - 60}q${width * 0.25}-90 ${width * 0.5}-26t${width * 0.5}-30v160H0z"/><path d="M0 ${height - 20}q${width * 0.3}-70 ${width * 0.6}-20t${width * 0.4}-40v100H0z"/></g>`;
}

/** Every other lamp along the frame. */
function lamps([width, height]: Point, first: 0 | 1): string {
  const lamp = (x: number, y: number) =>
    `<circle cx="${x}" cy="${y}" r="9" fill="#fff3c4" opacity=".45"/><circle cx="${x}" cy="${y}" r="5" fill="#fffbe8"/>`;
  const lampsAlong = (length: number, lampAt: (position: number) => string) => {
    const count = Math.round((length - 120) / 40);
    return Array.from({ length: count + 1 }, (_, index) => index)
      .filter(index => index % 2 === first)
      .map(index => lampAt(60 + (index * (length - 120)) / count));
  };
  return [
    ...lampsAlong(width, x => lamp(x, height - 7)),
    ...lampsAlong(height, y => lamp(7, y)),
    ...lampsAlong(height, y => lamp(width - 7, y)),
  ].join('');
}

const blinking = (end: number, offset: 0 | 1): Key<number>[] =>
  repeated(offset ? [100, 25] : [25, 100], { until: end, step: 10 }, 'soft');

const hopping = (x: number, y: number, end: number): Key<Point>[] => [
  [2, [x, y + 150], 'spring'],
  [14, [x, y], 'soft'],
  ...repeated<Point>(
    [
      [x, y],
      [x, y - 7],
    ],
    { from: 20, until: end, step: 8 },
  ),
];

function hoppingBird(
  feedback: Feedback,
  { at, end, scale }: { at: Point; end: number; scale: number },
): Layer {
  const { mood, isParty, with: prop } = feedback;
  const wings = isParty ? repeated([95, 130], { from: 12, until: end, step: 5 }) : 0;
  return actor({ mood, wings, with: prop, at: hopping(at[0], at[1], end), scale });
}

/** A large board with room for the reward. */
export function rewardPanel(feedback: Feedback, end: number) {
  const { headline, look, isParty } = feedback;
  const position: Point = [655, 386];
  const sparklePlaces: Point[] = [
    [330, 150],
    [962, 140],
    [300, 330],
    [996, 320],
    [380, 96],
    [910, 92],
    [1002, 520],
  ];
  return animation({ size: STAGE_SIZE, rate: 20, frames: [0, end] }, [
    ...(isParty ? confetti([655, 190], { from: 10, length: 46, reach: [420, 170], count: 22 }) : []),
    ...sparkles(sparklePlaces, { from: 8, until: end }),
    ribbon(headline, RIBBONS[look], { at: [655, 188], scale: popping(3, 10) }),
    ...(isParty ? ([0, 1] as const) : []).map(first =>
      picture(lamps(BOARD_SIZE, first), BOARD_SIZE, { at: position, opacity: blinking(end, first) }),
    ),
    picture(board(BOARD_SIZE, RIBBONS[look].color), BOARD_SIZE, { at: position }),
    hoppingBird(feedback, { at: [655, 104], end, scale: 70 }),
  ]);
}

/** A small board with its whole text in the drawing: the page writes nothing on it. */
export function plainPanel({ sentence, ...feedback }: Feedback & { sentence?: string }, end: number) {
  const { headline, look, isParty } = feedback;
  const position: Point = [640, 380];
  const middle = SMALL_BOARD_SIZE[0] / 2;
  const line = { size: 30, at: [middle, 188], fill: COLORS.mintPale } as const;
  const words = letters(headline, {
    size: 84,
    at: [middle, sentence ? 132 : 150],
    fill: RIBBONS[look].color,
    edge: { color: '#fff', width: 12 },
  });
  const bursts = [9, 22].flatMap((from, seed) =>
    confetti([640, 290], { from, length: 28, reach: [430, 210], count: 16, seed: seed + 3 }),
  );
  return animation({ size: STAGE_SIZE, rate: 15, frames: [0, end] }, [
    ...(isParty ? bursts : []),
    ...sparkles(
      [
        [330, 300],
        [950, 290],
        [310, 470],
        [972, 480],
        [420, 240],
        [860, 236],
      ],
      { from: 4, until: end, step: 3 },
    ),
    picture(words + (sentence ? letters(sentence, line) : ''), SMALL_BOARD_SIZE, {
      at: position,
      scale: popping(2, 8),
    }),
    picture(board(SMALL_BOARD_SIZE, RIBBONS[look].color), SMALL_BOARD_SIZE, { at: position }),
    hoppingBird(feedback, { at: [640, 196], end, scale: 84 }),
  ]);
}
