import { animation, type Layer, type Point, picture } from '../../../../artwork/lottie';
import { popping } from '../../../../artwork/stage';

const plate = picture(
  `<rect width="206" height="46" rx="23" fill="#2a777c"/><rect x="3" y="3" width="200" height="40" rx="20" fill="#47c6a2"/><rect x="22" y="8" width="90" height="6" rx="3" fill="#fff" opacity=".4"/>`,
  [206, 46],
  {
    at: [117, 32],
    scale: popping(0, 7),
    opacity: [
      [0, 0],
      [4, 100],
    ],
  },
);
const square = (size: number, at: Point, from: number): Layer =>
  picture(`<rect width="${size}" height="${size}" rx="2" fill="#ffe07a"/>`, [size, size], {
    at,
    scale: popping(from, 5),
    turn: 45,
    parent: plate,
  });

/** The page puts what the tip is about into the layer with index 5. */
export default animation({ size: [234, 62], rate: 12, frames: [0, 25] }, [
  square(12, [26, 20], 6),
  square(4, [38, 32], 8),
  square(4, [178, 14], 9),
  square(6, [186, 28], 10),
  square(6, [192, 14], 12),
  picture('', [112, 26], { at: [106, 23], parent: plate }),
  plate,
]);
