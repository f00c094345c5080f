import { lightPng } from '../../../../artwork/light';
import { animation, pixels } from '../../../../artwork/lottie';

const BRIGHTEST = 0.62;
const RING = lightPng(
  96,
  '#fff3c4',
  distance => 0.55 * Math.cos(Math.min(1, Math.abs(distance - BRIGHTEST) / 0.36) * (Math.PI / 2)) ** 2,
);

/** Rings of light that grow and are gone at the end. */
export default animation(
  { size: [500, 500], rate: 15, frames: [0, 36] },
  [5, 9, 14, 19].map((from, ring) =>
    pixels(RING, [250, 250], {
      from,
      scale: [
        [from, ring === 3 ? 60 : 100, 'out'],
        [from + 16, 170 + ring * 10],
      ],
      opacity: [
        [from, 80, 'in'],
        [from + 16, 0],
      ],
    }),
  ),
);
