import { answerScene, balloon, swaying } from '../../../../artwork/answer-scene';
import { animation, type Point, picture } from '../../../../artwork/lottie';
import { COLORS, star } from '../../../../artwork/stage';

const size: Point = [720, 720];
const loop = { from: 0, until: 25 };

/** The bird holds the answer. */
const LETTER = `<g transform="rotate(-6 120 168)"><rect x="72" y="134" width="96" height="66" rx="8" fill="#fff" stroke="#cfe6de" stroke-width="4"/>
  <path d="M76 140l44 34 44-34" fill="none" stroke="#2a777c" stroke-width="5" stroke-linejoin="round"/><circle cx="120" cy="176" r="11" fill="#ff7a59"/></g>`;
const STARS: [x: number, y: number, first: number, then: number][] = [
  [214, 112, 40, 90],
  [508, 96, 100, 50],
  [250, 214, 70, 30],
  [482, 206, 30, 80],
  [360, 40, 60, 110],
];

export default animation(
  { size, rate: 25, frames: [loop.from, loop.until] },
  answerScene(
    {
      size,
      loop,
      headline: '已提交',
      look: 'mint',
      acting: { mood: 'smiling', with: LETTER, wings: swaying(0, 16, loop), scale: 105 },
      ribbonY: 402,
      paperSize: [500, 220],
    },
    [
      ...STARS.map(([x, y, firstScale, secondScale]) =>
        star(COLORS.sun, { at: [x, y], scale: swaying(firstScale, secondScale, loop) }),
      ),
      balloon(COLORS.sun, { at: [128, 390], turn: swaying(-6, 6, loop) }),
      balloon(COLORS.coral, { at: [596, 388], turn: swaying(6, -6, loop) }),
      picture('<ellipse cx="200" cy="26" rx="200" ry="26" fill="#17393b" opacity=".12"/>', [400, 52], {
        at: [360, 400],
      }),
    ],
  ),
);
