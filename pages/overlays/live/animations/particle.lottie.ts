import { animation, type Key, type Layer, type Point, picture } from '../../../../artwork/lottie';

const SPARK =
  '<path transform="translate(12 12)" d="M0-12C1-3 3-1 12 0 3 1 1 3 0 12-1 3-3 1-12 0-3-1-1-3 0-12z" fill="#fffbe0"/>';

function rising(x: number, from: number, size: number): Layer {
  const at: Key<Point>[] = [
    [from, [x, 38], 'linear'],
    [from + 18, [x + 6, 8]],
  ];
  const scale: Key<number>[] = [
    [from, 0, 'out'],
    [from + 8, size, 'in'],
    [from + 18, 0],
  ];
  return picture(SPARK, [24, 24], { at, scale, from, until: from + 18 });
}

export default animation({ size: [50, 50], rate: 20, frames: [0, 39] }, [
  rising(14, 0, 60),
  rising(30, 6, 90),
  rising(20, 12, 50),
  rising(36, 20, 70),
  rising(24, 21, 100),
  picture(
    '<defs><radialGradient id="glow"><stop offset="0" stop-color="#fffbe0" stop-opacity=".7"/><stop offset="1" stop-color="#fffbe0" stop-opacity="0"/></radialGradient></defs><circle cx="20" cy="20" r="20" fill="url(#glow)"/>',
    [40, 40],
    {
      scale: [
        [0, 70],
        [19, 110],
        [39, 70],
      ],
    },
  ),
]);
