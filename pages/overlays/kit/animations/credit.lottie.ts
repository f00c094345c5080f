import { animation, type Key, type Layer, type Point, picture } from '../../../../artwork/lottie';
import { coin } from '../../../../artwork/props';
import { popping, sparkles } from '../../../../artwork/stage';

const COIN_SIZE: Point = [100, 100];
const coinDrawing = coin(50, 50);

/** A coin that falls, and turns on the way. */
function falling(to: Point, size: number, from: number): Layer {
  const at: Key<Point>[] = [
    [from, [to[0], to[1] - 240], 'in'],
    [from + 10, to, 'out'],
    [from + 13, [to[0], to[1] - 14], 'in'],
    [from + 16, to],
  ];
  const scale: Key<Point>[] = [
    [from, [size, size], 'linear'],
    [from + 4, [size * 0.15, size], 'linear'],
    [from + 8, [size, size]],
  ];
  return picture(coinDrawing, COIN_SIZE, { at, scale, from });
}

const spinning: Key<Point>[] = [
  [24, [150, 150], 'in'],
  [29, [12, 150], 'out'],
  [34, [150, 150], 'soft'],
  [50, [150, 150], 'in'],
  [55, [12, 150], 'out'],
  [60, [150, 150]],
];
const twinkling: Point[] = [
  [70, 90],
  [236, 110],
  [60, 190],
  [246, 220],
];

export default animation({ size: [309, 341], rate: 20, frames: [0, 70] }, [
  ...sparkles(twinkling, { from: 16, until: 70 }),
  picture(coinDrawing, COIN_SIZE, { at: [154, 165], scale: spinning, from: 24 }),
  picture(coinDrawing, COIN_SIZE, { at: [154, 165], scale: popping(8, 12, 150), until: 24 }),
  falling([96, 262], 62, 6),
  falling([214, 264], 62, 9),
  falling([154, 276], 70, 3),
  falling([58, 280], 50, 12),
  falling([252, 282], 50, 14),
]);
