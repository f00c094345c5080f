import { animation, type Layer, type Point, picture } from '../../../../scripts/artwork/lottie';
import { PARTY } from '../../../../scripts/artwork/stage';

function burst(at: Point, from: number, size: number, color: string): Layer[] {
  const sparks = (count: number, inner: number, outer: number, width: number) =>
    Array.from(
      { length: count },
      (_, ray) =>
        `<path transform="rotate(${(ray * 360) / count} 160 160)" d="M160 ${160 - inner}V${160 - outer}" stroke="${color}" stroke-width="${width}" stroke-linecap="round"/>`,
    ).join('');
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
    picture(sparks(14, 96, 140, 8), [320, 320], { at, from, scale: growing(size), ...fading }),
    picture(sparks(9, 40, 70, 6), [320, 320], { at, from, scale: growing(size * 1.1), turn: 14, ...fading }),
  ];
}

export default animation({ size: [1280, 720], rate: 25, frames: [0, 81] }, [
  ...burst([200, 210], 4, 110, PARTY[0]),
  ...burst([1090, 170], 12, 130, PARTY[1]),
  ...burst([130, 500], 24, 90, PARTY[3]),
  ...burst([1150, 470], 31, 110, PARTY[2]),
  ...burst([290, 120], 42, 100, PARTY[4]),
  ...burst([990, 90], 50, 90, PARTY[0]),
]);
