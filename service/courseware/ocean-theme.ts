/** A look that the service gives to a lesson: packages with colours, pictures and animations, one for each part. */
import { rewardPanel } from '../../artwork/feedback-panel';
import { lightPng } from '../../artwork/light';
import { animation, type Key, type Layer, type Point, picture, repeated } from '../../artwork/lottie';
import { actor, popping, RIBBONS, ribbon } from '../../artwork/stage';
import { sourceNameNoMap } from '../../src/vocabulary';

type Files = Record<string, string | Buffer>;
type Lottie = ReturnType<typeof animation>;

const MASK =
  '<g fill="none" stroke="#17393b" stroke-width="7"><rect x="62" y="70" width="52" height="40" rx="18" fill="#bfe9ff" fill-opacity=".55"/><rect x="126" y="70" width="52" height="40" rx="18" fill="#bfe9ff" fill-opacity=".55"/><path d="M114 88h12"/></g><path d="M196 112V34q0-16 16-16" fill="none" stroke="#ff7a59" stroke-width="12" stroke-linecap="round"/>';
const PEARL = lightPng(64, '#f3e9ff', distance =>
  distance < 0.9 ? 1 - distance * 0.12 : (0.96 - distance) * 14,
);

const createBubble = ([x, y]: Point, from: number, size: number): Layer => {
  const at: Key<Point>[] = [
    [from, [x, y], 'out'],
    [from + 40, [x + 18, y - 190]],
  ];
  const drawing =
    '<circle cx="25" cy="25" r="21" fill="#d9f3ff" fill-opacity=".35" stroke="#fff" stroke-width="4"/><circle cx="18" cy="17" r="5" fill="#fff"/>';
  return picture(drawing, [50, 50], { at, from, until: from + 40, scale: popping(from, 8, size) });
};
const praise = animation({ size: [540, 360], rate: 20, frames: [0, 80] }, [
  ...[90, 450, 150, 400, 220, 330].map((x, index) =>
    createBubble([x, 250], 6 + index * 6, 50 + (index % 3) * 30),
  ),
  ribbon('像鱼儿一样棒', RIBBONS.sky, { at: [270, 316], scale: popping(10, 9, 70) }),
  actor({
    mood: 'cheering',
    with: MASK,
    wings: repeated([60, 110], { until: 80, step: 7 }),
    at: [270, 170],
    scale: 92,
  }),
]);
const rightFeedback = rewardPanel(
  { headline: '游得真快', mood: 'cheering', look: 'sky', with: MASK, isParty: true },
  94,
);
const pearls = animation({ size: [309, 341], rate: 20, frames: [0, 71] }, [
  ...[
    [60, 200],
    [128, 200],
    [94, 142],
  ].map((place, index) =>
    picture(
      '<circle cx="36" cy="36" r="32" fill="#f3e9ff" stroke="#c9a4f0" stroke-width="5"/><circle cx="26" cy="24" r="8" fill="#fff"/>',
      [72, 72],
      { at: place as [number, number], scale: popping(6 + index * 5, 9) },
    ),
  ),
]);

const diver = animation({ size: [224, 174], rate: 15, frames: [0, 60] }, [
  actor({ mood: 'cheering', with: MASK, wings: repeated([0, 40], { until: 60, step: 10 }), scale: 62 }),
]);

/** The theme's packages, by the types under which the service lists them. */
export const oceanTheme: Readonly<Record<number, Files>> = {
  [sourceNameNoMap.THEME_ROOM]: {
    'config.json': JSON.stringify({ feedback: { right: 'right' }, praise: { flower: 'praise' } }),
    ...toThemeFiles('right', rightFeedback),
    ...toThemeFiles('praise', praise),
  },
  [sourceNameNoMap.THEME_BEFORE]: {
    'config.json': JSON.stringify({
      dialog: {
        positiveBtnColor: '#2f8fc9',
        positiveBtnPressedColor: '#2477ab',
        positiveBtnTextColor: '#ffffff',
        nativeBtnTextColor: '#2477ab',
        hasProblemBgColor: '#e3f3fc',
      },
    }),
  },
  [sourceNameNoMap.THEME_ROOM_COIN]: {
    'config.json': JSON.stringify({
      commonCurrencyView: { normalCurrencyImg: 'pearl', interactionDialogCurrencyLot: 'pearls' },
    }),
    'pearl.png': PEARL,
    ...toThemeFiles('pearls', pearls),
  },
  [sourceNameNoMap.THEME_AI_BANXUE]: {
    'config.json': JSON.stringify({ aiErrorNoteIpLot: 'diver', aiMultiInactiveIpLot: 'diver' }),
    ...toThemeFiles('diver', diver),
  },
};

/** An animation as files of a theme, which keeps the animation's pictures in a folder beside it. */
function toThemeFiles(name: string, lottie: Lottie): Files {
  const files: Files = {};
  const assets = lottie.assets.map(asset => {
    const [, type, content] = /^data:image\/(\w+)[^,]*,(.*)$/.exec(String(asset.p)) ?? [];
    if (!type) return asset;
    const fileName = `${asset.id}.${type}`;
    files[`${name}/images/${fileName}`] = Buffer.from(content!, 'base64');
    return { ...asset, u: 'images/', p: fileName, e: 0 };
  });
  return { [`${name}/index.json`]: JSON.stringify({ ...lottie, assets }), ...files };
}
