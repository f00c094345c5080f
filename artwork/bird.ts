/** The bird that leads through the client, in its moods. Its drawings are 240 units wide and high. */

export interface Palette {
  sky: string;
  horizon: string;
  far: string;
  near: string;
  feather: string;
  wing: string;
  crest: string;
}

export const MINT: Palette = {
  sky: '#47c6a2',
  horizon: '#d8f5e8',
  far: '#7ed8bb',
  near: '#30868c',
  feather: '#47c6a2',
  wing: '#38a98b',
  crest: '#30868c',
};

export const BIRD_SIZE = [240, 240] as const;
const INK = '#17393b';
const line = (path: string, width = 6, color = INK) =>
  `<path d="${path}" fill="none" stroke="${color}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;

const ROUND_EYES = `<circle cx="96" cy="96" r="23" fill="#fff"/><circle cx="144" cy="96" r="23" fill="#fff"/>
    <circle cx="101" cy="98" r="11" fill="${INK}"/><circle cx="139" cy="98" r="11" fill="${INK}"/>
    <circle cx="105" cy="94" r="4" fill="#fff"/><circle cx="143" cy="94" r="4" fill="#fff"/>`;
const BEAK = `<path d="M120 104c9 0 15 5 15 10 0 7-9 14-15 18-6-4-15-11-15-18 0-5 6-10 15-10z" fill="#ffb23e"/>
    <path d="M106 114h28" stroke="#e28a1f" stroke-width="3" stroke-linecap="round"/>`;
const OPEN_BEAK = `<path d="M103 112c4-8 30-8 34 0 3 16-8 28-17 28s-20-12-17-28z" fill="#c8452a"/><path d="M110 131q10-7 20 0-4 9-10 9t-10-9z" fill="#ff9d86"/>
    <path d="M120 100c10 0 18 5 18 12-10 5-26 5-36 0 0-7 8-12 18-12z" fill="#ffb23e"/>`;

const MOODS = {
  awake: ROUND_EYES + BEAK,
  cheering: line('M78 100q16-22 32 0M130 100q16-22 32 0', 8) + OPEN_BEAK,
  smiling: line('M78 100q16-20 32 0M130 100q16-20 32 0', 8) + BEAK,
  thinking: `${ROUND_EYES}${line('M76 72l22-10M164 72l-22-10', 7)}${BEAK}`,
  asleep: line('M78 94q16 14 32 0M130 94q16 14 32 0', 7) + BEAK,
  loving: `${[96, 144].map(x => heart(x, 96, 1.5)).join('')}${OPEN_BEAK}`,
};
export type Mood = keyof typeof MOODS;

const WINGS = {
  resting: (color: string) =>
    `<path d="M52 118c-18 12-24 36-14 56 16-4 28-18 32-36z" fill="${color}"/>
    <path d="M188 118c18 12 24 36 14 56-16-4-28-18-32-36z" fill="${color}"/>`,
  raised: (color: string) =>
    `<path d="M56 138c-24 0-46-20-48-46 20-2 46 8 58 26z" fill="${color}"/><path d="M184 138c24 0 46-20 48-46-20-2-46 8-58 26z" fill="${color}"/>`,
  /** For an animated bird, whose wings are layers of their own. */
  none: () => '',
};

export interface Pose {
  mood?: Mood;
  wings?: keyof typeof WINGS;
}

export function bird(
  { feather, wing, crest }: Palette,
  extra = '',
  { mood = 'awake', wings = 'resting' }: Pose = {},
): string {
  return `<g>
    <path d="M96 44c-6-16 2-28 14-32 0 8 4 12 10 14 2-9 9-14 17-15-2 12 2 22-6 34z" fill="${crest}"/>
    <ellipse cx="120" cy="124" rx="72" ry="80" fill="${feather}"/>
    <ellipse cx="120" cy="154" rx="46" ry="46" fill="#effbf6"/>
    <path d="M98 146q7 7 14 0M128 146q7 7 14 0M113 162q7 7 14 0" fill="none" stroke="#c5e9dc" stroke-width="4" stroke-linecap="round"/>
    <circle cx="76" cy="122" r="9" fill="#ffb7a3"/><circle cx="164" cy="122" r="9" fill="#ffb7a3"/>
    ${MOODS[mood]}
    ${WINGS[wings](wing)}
    <path d="M100 202v14M92 218l8-4 8 4M140 202v14M132 218l8-4 8 4" stroke="#ff7a59" stroke-width="7" stroke-linecap="round" stroke-linejoin="round" fill="none"/>
    ${extra}
  </g>`;
}

/** A heart, 20 units wide at size 1, centred on `x` and `y`. */
export function heart(x: number, y: number, size = 1, color = '#ff7a59'): string {
  return `<path transform="translate(${x} ${y}) scale(${size})" fill="${color}" d="M0 10C-14 1-11-9-5-9-2-9 0-6 0-4 0-6 2-9 5-9 11-9 14 1 0 10z"/>`;
}
