import { heart } from '../../../../artwork/bird';
import { animation, type Layer, picture } from '../../../../artwork/lottie';
import { actor } from '../../../../artwork/stage';

/** Hearts that grow and shrink in turns. Each ends as it began, because the animation repeats. */
const hearts = [
  [60, 120],
  [300, 110],
  [90, 50],
  [272, 44],
  [40, 200],
  [322, 196],
].map(
  ([x, y], index): Layer =>
    picture(heart(25, 25, 1.7), [50, 50], {
      at: [x!, y!],
      scale:
        index % 2
          ? [
              [0, 40],
              [12, 110],
              [24, 40],
            ]
          : [
              [0, 110],
              [12, 40],
              [24, 110],
            ],
      turn: (index - 2) * 7,
    }),
);

export default animation({ size: [361, 281], rate: 20, frames: [0, 24] }, [
  ...hearts,
  actor({
    mood: 'loving',
    wings: [
      [0, 40],
      [12, 70],
      [24, 40],
    ],
    at: [180, 148],
    scale: [
      [0, 92],
      [12, 97],
      [24, 92],
    ],
  }),
]);
