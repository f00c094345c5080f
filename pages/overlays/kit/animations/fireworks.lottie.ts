import { lightPng } from '../../../../artwork/light';
import { animation, type Layer, type Point, pixels } from '../../../../artwork/lottie';
import { PARTY_COLORS } from '../../../../artwork/stage';

const SIZE = 320;

/** Lines that point away from the middle. Lengths are fractions of half the picture's width. */
const sparks = (color: string, count: number, inner: number, outer: number, width: number) =>
  lightPng(256, color, (distance, turn) => {
    const between = (2 * Math.PI) / count;
    const aside = turn - Math.round(turn / between) * between;
    const along = distance * Math.cos(aside);
    const toEnd = Math.max(inner - along, along - outer, 0);
    return 0.5 + (width / 2 - Math.hypot(distance * Math.sin(aside), toEnd)) * 128;
  });

function burst(at: Point, from: number, size: number, color: string): Layer[] {
  const fading = {
    opacity: [
      [from + 10, 100, 'in'],
      [from + 24, 0],
    ],
  } as const;
  const growing = (to: number) =>
    [
      [from, 6, 'out'],
      [from + 20, to],
    ] as const;
  return [
    pixels(sparks(color, 14, 0.6, 0.875, 0.05), [SIZE, SIZE], { at, from, scale: growing(size), ...fading }),
    pixels(sparks(color, 9, 0.25, 0.44, 0.0375), [SIZE, SIZE], {
      at,
      from,
      scale: growing(size * 1.1),
      turn: 14,
      ...fading,
    }),
  ];
}

export default animation({ size: [1280, 720], rate: 25, frames: [0, 81] }, [
  ...burst([200, 210], 4, 110, PARTY_COLORS[0]),
  ...burst([1090, 170], 12, 130, PARTY_COLORS[1]),
  ...burst([130, 500], 24, 90, PARTY_COLORS[3]),
  ...burst([1150, 470], 31, 110, PARTY_COLORS[2]),
  ...burst([290, 120], 42, 100, PARTY_COLORS[4]),
  ...burst([990, 90], 50, 90, PARTY_COLORS[0]),
]);
