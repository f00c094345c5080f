import { letters } from '../../../../artwork/letters';
import { animation, type Layer, type Point, picture } from '../../../../artwork/lottie';
import { createDice } from '../../../../artwork/stage';

const PILLAR: Point = [250, 470];
const BLAST: Point = [550, 470];

/** Light falls from above. It grows wider from picture to picture, and narrower at the end. */
function pillar(step: number): string {
  const width = [16, 40, 80, 130, 170, 130, 60][step]!;
  const left = 125 - width / 2;
  return `<defs><linearGradient id="pillar"><stop offset="0" stop-color="#ffc84a" stop-opacity="0"/><stop offset=".3" stop-color="#ffe07a"/><stop offset=".5" stop-color="#fff"/><stop offset=".7" stop-color="#ffe07a"/><stop offset="1" stop-color="#ffc84a" stop-opacity="0"/></linearGradient></defs>
    <rect x="${left}" width="${width}" height="470" fill="url(#pillar)"/><ellipse cx="125" cy="455" rx="${width * 0.7}" ry="14" fill="#fff" opacity=".7"/>`;
}

/** An explosion as in comics: it grows, and fades at the end. */
function blast(step: number): string {
  const size = [0.35, 0.62, 0.85, 1, 1.04, 1.06, 1.07, 1.08, 1.08, 1.08, 1.08][step]!;
  const opacity = step < 8 ? 1 : (11 - step) / 4;
  const roll = createDice(step + 5);
  const spikes = (radius: number) =>
    Array.from({ length: 28 }, (_, index) => {
      const reach = radius * (index % 2 ? 0.72 : 0.92 + roll() * 0.12);
      const turn = (index / 28) * Math.PI * 2;
      return `${275 + Math.cos(turn) * reach * 1.15},${235 + Math.sin(turn) * reach * 0.86}`;
    }).join(' ');
  const word = letters('放大招', {
    size: 120,
    at: [275, 278],
    fill: '#fff',
    edge: { color: '#c8452a', width: 18 },
  });
  return `<g opacity="${opacity}"><g transform="translate(275 235) scale(${size}) translate(-275 -235)">
    <polygon points="${spikes(232)}" fill="#ff7a59"/><polygon points="${spikes(196)}" fill="#ffc84a"/><polygon points="${spikes(150)}" fill="#fff3c4"/>${word}</g></g>`;
}

const frames = (count: number, first: number, draw: (step: number) => string, size: Point, at: Point) =>
  Array.from(
    { length: count },
    (_, step): Layer => picture(draw(step), size, { at, from: first + step, until: first + step + 1 }),
  );

/** A flip-book: each picture stands for one frame. */
export default animation({ size: [550, 720], rate: 7, frames: [0, 21] }, [
  ...frames(11, 9, blast, BLAST, [275, 470]),
  ...frames(7, 3, pillar, PILLAR, [275, 235]),
]);
