import { animation, picture } from '../../../../artwork/lottie';
import { pattingHand } from '../../../../artwork/props';
import { actor, sparkles } from '../../../../artwork/stage';

/** A hand strokes the bird's head. */
export default animation({ size: [361, 281], rate: 20, frames: [0, 30] }, [
  ...sparkles(
    [
      [50, 90],
      [310, 130],
    ],
    { until: 30 },
  ),
  picture(pattingHand(80, 50), [200, 110], {
    anchor: [80, 50],
    at: [
      [0, [160, 60]],
      [15, [204, 64]],
      [30, [160, 60]],
    ],
    turn: [
      [0, -6],
      [15, 8],
      [30, -6],
    ],
  }),
  actor({
    mood: 'smiling',
    at: [
      [0, [180, 172]],
      [15, [180, 176]],
      [30, [180, 172]],
    ],
    turn: [
      [0, -2],
      [15, 3],
      [30, -2],
    ],
    scale: 86,
  }),
]);
