import { answerScene, cloud, swaying } from '../../../../artwork/answer-scene';
import { animation, type Placing, type Point, picture } from '../../../../artwork/lottie';
import { clock } from '../../../../artwork/props';
import { COLORS, star } from '../../../../artwork/stage';

const size: Point = [720, 720];
const loop = { from: 0, until: 15 };

const gift = (color: string, band: string, placing: Placing) =>
  picture(
    `<path d="M52 34C30 2 8 20 52 36 96 20 74 2 52 34z" fill="none" stroke="${band}" stroke-width="8" stroke-linejoin="round"/>
    <rect x="8" y="52" width="88" height="66" rx="8" fill="${color}"/><rect y="36" width="104" height="26" rx="8" fill="${color}"/><rect y="54" width="104" height="8" fill="#17393b" opacity=".14"/><path d="M44 36h16v82H44z" fill="${band}"/>`,
    [104, 120],
    { anchor: [52, 118], ...placing },
  );
const tree = (placing: Placing) =>
  picture(
    `<path d="M56 110h16v70H56z" fill="#a8703a"/><circle cx="64" cy="62" r="56" fill="#47c6a2"/><circle cx="44" cy="46" r="22" fill="#7ed8bb"/><circle cx="88" cy="86" r="10" fill="#ffc84a"/><circle cx="36" cy="88" r="8" fill="#ff7a59"/>`,
    [128, 182],
    { anchor: [64, 180], ...placing },
  );
/** A graduation cap. */
const CAP = `<path d="M76 52c0 14 88 14 88 0V30H76z" fill="#1f6168"/><path d="M120 2 204 32l-84 30L36 32z" fill="#2a777c"/><path d="M120 32 186 42v30" fill="none" stroke="#ffc84a" stroke-width="5" stroke-linecap="round"/><circle cx="186" cy="76" r="8" fill="#ffc84a"/>`;

export default animation(
  { size, rate: 25, frames: [loop.from, loop.until] },
  answerScene(
    {
      size,
      loop,
      headline: '下课啦',
      look: 'sun',
      acting: { mood: 'cheering', with: CAP, wings: swaying(95, 130, loop), scale: 105 },
      ribbonY: 350,
      paperSize: [600, 330],
    },
    [
      picture(clock(60, 66, 1.8), [120, 120], { at: [546, 186], turn: swaying(-9, 9, loop) }),
      star(COLORS.sun, { at: [216, 84], scale: swaying(110, 60, loop) }),
      star(COLORS.paper, { at: [150, 150], scale: swaying(40, 80, loop) }),
      gift(COLORS.coral, COLORS.sun, { at: [232, 344], scale: swaying<Point>([100, 100], [103, 96], loop) }),
      gift(COLORS.sky, COLORS.paper, { at: [498, 344], scale: swaying<Point>([84, 80], [82, 84], loop) }),
      tree({ at: [128, 344], turn: swaying(-2, 2, loop) }),
      tree({ at: [604, 344], turn: swaying(2, -2, loop), scale: 84 }),
      cloud({ at: [612, 64], scale: 70, opacity: 70 }),
    ],
  ),
);
