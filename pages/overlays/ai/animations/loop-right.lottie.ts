import { answerScene, balloon, cloud, swaying } from '../../../../artwork/answer-scene';
import { animation, type Point } from '../../../../artwork/lottie';
import { COLORS } from '../../../../artwork/stage';

const size: Point = [715, 715];
const loop = { from: 12, until: 24 };

export default animation(
  { size, rate: 20, frames: [loop.from, loop.until] },
  answerScene(
    {
      size,
      loop,
      headline: '回答正确',
      look: 'sun',
      acting: { mood: 'cheering', wings: swaying(95, 135, loop), scale: 105 },
      ribbonY: 398,
      paperSize: [500, 220],
    },
    [
      balloon(COLORS.coral, { at: [126, 386], turn: swaying(-7, 5, loop) }),
      balloon(COLORS.mint, { at: [594, 380], turn: swaying(7, -4, loop) }),
      balloon(COLORS.sky, { at: [186, 300], turn: swaying(4, -4, loop), scale: 72 }),
      cloud({ at: swaying<Point>([150, 372], [160, 372], loop) }),
      cloud({ at: swaying<Point>([576, 376], [566, 376], loop) }),
    ],
  ),
);
