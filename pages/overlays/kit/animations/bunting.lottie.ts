import { animation, type Key, type Layer, type Point, picture, repeated } from '../../../../artwork/lottie';
import { PARTY_COLORS } from '../../../../artwork/stage';

const FLAG_COUNT = 9;

/** A rope with flags between two points of the upper edge. */
function rope(left: number, right: number, sag: number, offset: number): Layer {
  const width = right - left;
  const height = sag + 90;
  const flags = Array.from({ length: FLAG_COUNT }, (_, index) => {
    const fraction = (index + 0.5) / FLAG_COUNT;
    const x = fraction * width;
    const y = 4 * sag * fraction * (1 - fraction);
    const tilt = (0.5 - fraction) * ((sag / width) * 200);
    return `<path transform="translate(${x} ${y}) rotate(${tilt})" d="M-26 0h52L0 62z" fill="${PARTY_COLORS[(index + offset) % 5]}"/>`;
  });
  const line = `<path d="M0 0q${width / 2} ${sag * 2} ${width} 0" fill="none" stroke="#fff" stroke-width="5"/>`;
  const falling: Key<Point>[] = [
    [offset * 3, [(left + right) / 2, -height], 'spring'],
    [offset * 3 + 14, [(left + right) / 2, -6]],
  ];
  return picture(flags.join('') + line, [width, height], {
    anchor: [width / 2, 0],
    at: falling,
    turn: repeated([-0.7, 0.7], { until: 70, step: 14 }),
  });
}

export default animation({ size: [1280, 720], rate: 20, frames: [0, 70] }, [
  rope(-30, 650, 74, 0),
  rope(630, 1310, 74, 2),
]);
