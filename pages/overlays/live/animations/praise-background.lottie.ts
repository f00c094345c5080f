import { animation, type Layer, type Point, picture } from '../../../../artwork/lottie';

/** Ribbons of colour wave behind the bird; the lowest carries the words. */
const BARS: readonly [color: string, y: number, width: number][] = [
  ['#2a777c', 336, 583],
  ['#47a7c9', 292, 560],
  ['#ffc84a', 250, 537],
  ['#ff9d57', 210, 470],
  ['#ff7a59', 172, 390],
  ['#8bd07a', 136, 300],
];

function bar([color, y, width]: (typeof BARS)[number], index: number): Layer {
  const height = index === 0 ? 100 : 84;
  const drawing = `<rect width="${width}" height="${height}" rx="${height / 2}" fill="${color}"/><rect x="34" y="10" width="${width * 0.4}" height="8" rx="4" fill="#fff" opacity=".35"/>`;
  const aside = index % 2 ? 16 : -16;
  const place = (shift: number): Point => [345 + shift, y];
  return picture(drawing, [width, height], {
    at:
      index === 0
        ? place(0)
        : [
            [20, place(aside)],
            [80, place(-aside)],
            [140, place(aside)],
          ],
  });
}

export default animation({ size: [690, 426], rate: 20, frames: [20, 140] }, BARS.map(bar));
