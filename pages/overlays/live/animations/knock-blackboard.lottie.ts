import { letters } from '../../../../artwork/letters';
import { animation, type Key, type Point, picture, scene } from '../../../../artwork/lottie';
import { actor, popping, star } from '../../../../artwork/stage';

/** The pointer comes down on these frames; the sound begins with the first. */
const KNOCKS = [28, 37, 46];

const board = `<path d="M40 150 26 196M200 150l14 46" stroke="#a8703a" stroke-width="8" stroke-linecap="round"/>
  <rect width="240" height="156" rx="14" fill="#c98b4f"/><rect x="10" y="10" width="220" height="136" rx="8" fill="#1f6168"/>
  ${letters('敲黑板', { size: 52, at: [120, 76], fill: '#fff' })}${letters('重点来啦', { size: 30, at: [120, 122], fill: '#ffc84a' })}`;
const pointer = `<path d="M10 70 104 14" stroke="#a8703a" stroke-width="8" stroke-linecap="round"/><circle cx="106" cy="13" r="7" fill="#ff7a59"/>`;

const knocking: Key<number>[] = [
  [0, 26],
  ...KNOCKS.flatMap((frame): Key<number>[] => [
    [frame - 4, 26, 'in'],
    [frame, 0, 'out'],
  ]),
  [56, 26],
];
const shaking: Key<Point>[] = [
  [0, [254, 330], 'spring'],
  [12, [254, 132], 'hold'],
  ...KNOCKS.flatMap((frame): Key<Point>[] => [
    [frame, [258, 134], 'out'],
    [frame + 3, [254, 132], 'hold'],
  ]),
  [78, [254, 132], 'in'],
  [88, [254, 330]],
];
const coming: Key<Point>[] = [
  [4, [70, 340], 'spring'],
  [16, [70, 152], 'hold'],
  [76, [70, 152], 'in'],
  [86, [70, 340]],
];
const arm: Key<Point>[] = coming.map(([frame, [x, y], easing]) => [frame, [x + 22, y - 8], easing]);

const figure = scene(
  [
    ...KNOCKS.map((frame, index) =>
      star('#ffe07a', {
        at: [146 + index * 6, 104 - index * 14],
        from: frame,
        until: frame + 10,
        scale: popping(frame, 5, 110),
        turn: index * 20,
      }),
    ),
    picture(pointer, [116, 80], { anchor: [10, 70], at: arm, turn: knocking }),
    actor({ mood: 'awake', wings: 20, at: coming, scale: 54 }),
    picture(board, [240, 200], { at: shaking }),
  ],
  [400, 240],
  { anchor: [400, 240], at: [988, 720], scale: 180 },
);

export default animation({ size: [1280, 720], rate: 25, frames: [0, 88] }, [figure]);
