import { animation, type Key, picture, text } from '../../../../artwork/lottie';
import { sparkles } from '../../../../artwork/stage';

const board = `<defs><linearGradient id="panel"><stop offset="0" stop-color="#2a777c"/><stop offset="1" stop-color="#1f6168"/></linearGradient></defs>
  <rect x="2" y="6" width="462" height="100" rx="50" fill="#7ed8bb"/><rect x="8" y="12" width="450" height="88" rx="44" fill="url(#panel)"/>`;
const appearing: Key<number>[] = [
  [13, 0],
  [17, 100],
];

/** The page writes into the layer with index 1, and moves it by its id. */
export default animation(
  {
    size: [466, 112],
    rate: 15,
    frames: [9, 21],
    fonts: [{ name: 'PingFangSC-Medium', family: 'PingFang SC', style: 'Medium' }],
  },
  [
    ...sparkles([[440, 20]], { from: 9, until: 40 }),
    text(
      ' ',
      { font: 'PingFangSC-Medium', size: 28, lineHeight: 36, color: [1, 1, 1], box: [332.5, 99.5] },
      { id: 'text', anchor: [0, 0], at: [86.25, 26.75], opacity: appearing },
    ),
    picture(board, [466, 112], {
      anchor: [60, 56],
      at: [60, 56],
      scale: [
        [9, [0, 60], 'out'],
        [15, [100, 100]],
      ],
    }),
  ],
);
