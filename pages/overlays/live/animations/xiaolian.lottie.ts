import { heart } from '../../../../artwork/bird';
import { animation, type Key, type Layer, type Point, picture, repeated } from '../../../../artwork/lottie';
import { flower } from '../../../../artwork/props';
import { actor, beams, confetti, popping, RIBBONS, ribbon } from '../../../../artwork/stage';

const LAST_FRAME = 80;

function rising(x: number, from: number, size: number): Layer {
  const at: Key<Point>[] = [
    [from, [x, 250], 'out'],
    [from + 30, [x + (x < 270 ? -26 : 26), 40]],
  ];
  const opacity: Key<number>[] = [
    [from + 18, 100],
    [from + 30, 0],
  ];
  return picture(heart(25, 25, 1.8), [50, 50], { at, opacity, scale: popping(from, 6, size), from });
}
const bouquet = [-1, 0, 1].map(side =>
  picture(flower(35, 35), [70, 70], {
    at: [270 + side * 44, 262 - (side === 0 ? 14 : 0)],
    scale: popping(20 + side * 3, 8, 84),
    turn: repeated([-8, 8], { until: LAST_FRAME, step: 12 }),
  }),
);

export default animation({ size: [540, 360], rate: 20, frames: [0, LAST_FRAME] }, [
  ...[130, 410, 90, 450, 160, 384].map((x, index) => rising(x, 12 + index * 7, 70 + (index % 3) * 30)),
  ...confetti([270, 150], { from: 8, length: 44, reach: [260, 130], count: 14 }),
  ribbon('老师点赞', RIBBONS.coral, { at: [270, 316], scale: popping(10, 9, 74) }),
  ...bouquet,
  actor({
    mood: 'cheering',
    wings: repeated([80, 120], { from: 10, until: LAST_FRAME, step: 6 }),
    at: [
      [0, [270, 180], 'spring'],
      ...repeated<Point>(
        [
          [270, 158],
          [270, 150],
        ],
        { from: 10, until: LAST_FRAME, step: 7 },
      ),
    ],
    scale: popping(0, 10, 92),
  }),
  beams(168, {
    at: [270, 170],
    scale: popping(4, 12),
    turn: [
      [0, 0, 'linear'],
      [LAST_FRAME, 50],
    ],
  }),
]);
