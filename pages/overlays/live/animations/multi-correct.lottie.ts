import { letters } from '../../../../artwork/letters';
import { animation, empty, picture, text } from '../../../../artwork/lottie';
import { popping, star } from '../../../../artwork/stage';

const MAGENTA = [0.92, 0.13, 0.45] as const;
const WHITE = [1, 1, 1] as const;
const NUMBER = { font: 'PoetsenOne-Regular', size: 57, lineHeight: 48 };

const group = empty({ at: [150, 85], scale: popping(20, 7) });
const badge = `<path d="M22 40 250 22q18 0 20 18l6 62q0 18-18 20L32 134q-18 0-20-18L4 60q0-18 18-20z" fill="#ffc84a" stroke="#fff" stroke-width="8"/>
  ${letters('连对', { size: 70, at: [96, 106], fill: '#fff', edge: { color: '#e0457b', width: 10 } })}${letters('×', { size: 44, at: [182, 98], fill: '#e0457b' })}`;

/** The page writes how many answers in a row were right into the layers with the indexes 1 and 2. */
export default animation(
  {
    size: [300, 170],
    rate: 12,
    frames: [20, 36],
    fonts: [{ name: 'PoetsenOne-Regular', family: 'Poetsen One', style: 'Regular' }],
  },
  [
    group,
    text('2', { ...NUMBER, color: MAGENTA }, { at: [50, 16], parent: group }),
    text(
      '2',
      { ...NUMBER, color: WHITE, outline: { color: WHITE, width: 8 } },
      { at: [50, 16], parent: group },
    ),
    star('#fff3c4', { at: [130, -58], scale: popping(26, 5, 80), parent: group }),
    star('#ff9d86', { at: [-136, 58], scale: popping(28, 5, 60), parent: group }),
    picture(badge, [284, 156], { at: [0, 0], parent: group }),
  ],
);
