import { answerScene, swaying } from '../../../../artwork/answer-scene';
import { letters } from '../../../../artwork/letters';
import { animation, type Placing, type Point, picture } from '../../../../artwork/lottie';
import { COLORS } from '../../../../artwork/stage';

const size: Point = [583, 590];
const loop = { from: 12, until: 28 };

const leaf = (color: string, placing: Placing) =>
  picture(
    `<path d="M30 4c26 18 26 44 0 62C4 48 4 22 30 4z" fill="${color}"/><path d="M30 18v58" stroke="#fff" stroke-width="3" opacity=".6"/>`,
    [60, 80],
    { anchor: [30, 76], ...placing },
  );
const questionMark = (at: Point, size: number, turn: number) =>
  picture(
    letters('?', { size: 84, at: [40, 80], fill: COLORS.sun, edge: { color: '#fff', width: 10 } }),
    [80, 100],
    { at, turn, scale: swaying(size, size * 1.18, loop) },
  );

export default animation(
  { size, rate: 20, frames: [loop.from, loop.until] },
  answerScene(
    {
      size,
      loop,
      headline: '再想一想',
      look: 'sky',
      acting: { mood: 'thinking', turn: swaying(-4, 4, loop), scale: 88 },
      ribbonY: 326,
      paperSize: [440, 190],
    },
    [
      questionMark([420, 108], 100, 14),
      questionMark([150, 128], 70, -14),
      leaf(COLORS.mint, { at: [112, 316], turn: swaying(-34, -22, loop) }),
      leaf('#7ed8bb', { at: [150, 312], turn: swaying(-8, 4, loop), scale: 84 }),
      leaf(COLORS.mint, { at: [468, 316], turn: swaying(32, 20, loop) }),
    ],
  ),
);
