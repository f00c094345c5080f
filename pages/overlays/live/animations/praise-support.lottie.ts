import { animation } from '../../../../artwork/lottie';
import { thumb } from '../../../../artwork/props';
import { actor, sparkles } from '../../../../artwork/stage';

export default animation({ size: [361, 281], rate: 20, frames: [0, 40] }, [
  ...sparkles(
    [
      [60, 60],
      [300, 56],
      [40, 170],
      [322, 180],
    ],
    { until: 40 },
  ),
  actor({
    mood: 'smiling',
    with: thumb(198, 130, 0.9, 6),
    wings: [
      [0, 10],
      [20, 34],
      [40, 10],
    ],
    at: [
      [0, [176, 146]],
      [10, [176, 136]],
      [20, [176, 146]],
      [30, [176, 136]],
      [40, [176, 146]],
    ],
    turn: [
      [0, -4],
      [20, 4],
      [40, -4],
    ],
  }),
]);
