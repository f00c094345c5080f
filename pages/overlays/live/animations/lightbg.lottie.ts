import { animation, picture } from '../../../../scripts/artwork/lottie';

const LIGHT = `<defs><radialGradient id="light"><stop offset=".35" stop-color="#fff3c4" stop-opacity="0"/><stop offset=".62" stop-color="#fff3c4" stop-opacity=".5"/><stop offset="1" stop-color="#fff3c4" stop-opacity="0"/></radialGradient></defs><circle cx="125" cy="125" r="125" fill="url(#light)"/>`;

/** Rings of light that grow and are gone at the end. */
export default animation(
  { size: [500, 500], rate: 15, frames: [0, 36] },
  [5, 9, 14, 19].map((from, ring) =>
    picture(LIGHT, [250, 250], {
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
