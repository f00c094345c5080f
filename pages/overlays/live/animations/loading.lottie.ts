import { bird, MINT } from '../../../../artwork/bird';
import { animation, picture } from '../../../../artwork/lottie';
import { clock } from '../../../../artwork/props';

const FRAME_COUNT = 8;

/** The bird runs with a clock; a flip-book of eight pictures. */
function running(step: number): string {
  const turn = (step / FRAME_COUNT) * Math.PI * 2;
  const up = Math.abs(Math.sin(turn)) * 14;
  const runner = bird(MINT, clock(196, 150 + Math.sin(turn) * 6, 1, Math.sin(turn) * 16), {
    wings: step % 4 < 2 ? 'raised' : 'resting',
  });
  const dust = [0, 1, 2].map(
    index =>
      `<circle cx="${74 - ((step * 8 + index * 22) % 64)}" cy="${272 - index * 5}" r="${8 - index * 2}" fill="#fff" opacity=".5"/>`,
  );
  return `<ellipse cx="180" cy="284" rx="${62 - up}" ry="8" fill="#000" opacity=".25"/>${dust.join('')}
    <g transform="translate(58 ${44 - up}) rotate(${6 + Math.sin(turn) * 6} 120 220)">${runner}</g>`;
}

export default animation(
  { size: [344, 300], rate: 20, frames: [0, FRAME_COUNT] },
  Array.from({ length: FRAME_COUNT }, (_, step) =>
    picture(running(step), [344, 300], { from: step, until: step + 1 }),
  ),
);
