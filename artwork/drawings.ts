/** The client's own drawings as SVG text: one bird, and the places it is seen in. */
import { bird, MINT, type Mood, type Palette } from './bird';
import { letters } from './letters';
import { coin } from './props';

const BOOK = `<path d="M64 168q28-10 56 4 28-14 56-4v40q-28-10-56 4-28-14-56-4z" fill="#fff"/>
  <path d="M64 168q28-10 56 4v40q-28-14-56-4z" fill="#ffe3a3"/>
  <path d="M120 172v40M134 182q16-6 30-3M134 192q16-6 30-3M76 181q16-4 30 2M76 191q16-4 30 2" stroke="#d99a2b" stroke-width="3" fill="none" stroke-linecap="round" opacity=".7"/>`;

const cloud = (x: number, y: number, size: number, opacity = 0.9) =>
  `<g transform="translate(${x} ${y}) scale(${size})" fill="#fff" opacity="${opacity}"><circle cx="30" cy="34" r="22"/><circle cx="62" cy="24" r="28"/><circle cx="94" cy="36" r="20"/><rect x="10" y="34" width="104" height="22" rx="11"/></g>`;

const paperPlane = (x: number, y: number, turn: number, size = 1) =>
  `<g transform="translate(${x} ${y}) rotate(${turn}) scale(${size})"><path d="M0 30 120 0 46 66z" fill="#fff"/><path d="M120 0 46 66l-2 30-12-44z" fill="#dfeeea"/><path d="m44 96 18-18-16-12z" fill="#bcd8d0"/></g>`;

const SCHOOL = `<g>
  <path d="M0 70 70 26l70 44v78H0z" fill="#fff7e6"/><path d="M-10 74 70 22l80 52-8 10-72-46-72 46z" fill="#ff7a59"/>
  <path d="M70 22V-18" stroke="#17393b" stroke-width="4" stroke-linecap="round"/><path d="M72-18c14-6 20 6 34 0v20c-14 6-20-6-34 0z" fill="#ffc84a"/>
  <rect x="56" y="104" width="28" height="44" rx="14" fill="#30868c"/><circle cx="70" cy="72" r="12" fill="#9fd8e2"/>
  <rect x="16" y="92" width="24" height="24" rx="4" fill="#9fd8e2"/><rect x="100" y="92" width="24" height="24" rx="4" fill="#9fd8e2"/></g>`;

const wordmark = (name: string, x: number, y: number, color: string) =>
  `<text x="${x}" y="${y}" fill="${color}" font-family="'Baloo 2','Nunito','Quicksand','Noto Sans CJK SC',sans-serif" font-weight="800" font-size="64" letter-spacing="1">${name}</text>`;

const frame = (
  palette: Palette,
  content: string,
) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 960 600">
  <defs><linearGradient id="sky" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="${palette.sky}"/><stop offset=".8" stop-color="${palette.horizon}"/></linearGradient></defs>
  <rect width="960" height="600" fill="url(#sky)"/>${content}</svg>`;

/** Morning: the bird reads on a hill above the school. */
export function morning(name: string, palette: Palette): string {
  return frame(
    palette,
    `<circle cx="520" cy="178" r="56" fill="#ffd978"/><circle cx="520" cy="178" r="84" fill="#ffd978" opacity=".28"/>
    ${cloud(560, 150, 1.1)}${cloud(820, 60, 0.8, 0.7)}${cloud(70, 250, 0.8, 0.6)}
    <path d="M0 430q180-110 400-40t560-50v260H0z" fill="${palette.far}"/>
    <g transform="translate(150 318) scale(.95)">${SCHOOL}</g>
    <path d="M0 520q220-90 460-30 260 60 500-70v180H0z" fill="${palette.near}"/>
    <g transform="translate(620 262) scale(1.12)">${bird(palette, BOOK)}</g>
    ${paperPlane(330, 190, -8, 0.6)}<path d="M120 262q110 60 206-16" stroke="#fff" stroke-width="4" stroke-dasharray="2 14" stroke-linecap="round" fill="none"/>
    ${wordmark(name, 64, 118, '#fff')}`,
  );
}

/** Evening: the bird flies home over the clouds on a paper plane. */
export function evening(name: string, palette: Palette): string {
  const star = (x: number, y: number, r: number) =>
    `<circle cx="${x}" cy="${y}" r="${r}" fill="#fff" opacity=".8"/>`;
  return frame(
    { ...palette, sky: palette.near, horizon: palette.far },
    `${star(420, 70, 3)}${star(560, 130, 2)}${star(660, 60, 3)}${star(900, 150, 3)}${star(330, 160, 2)}${star(110, 220, 3)}
    <path d="M820 62a58 58 0 1 0 44 92 48 48 0 0 1-44-92z" fill="#ffd978"/>
    ${cloud(40, 300, 1.5, 0.5)}${cloud(700, 250, 1.3, 0.45)}
    <g transform="translate(410 188) rotate(-10)"><g transform="scale(1.1)">${bird(palette)}</g></g>
    ${paperPlane(330, 400, -10, 3.2)}
    ${cloud(-40, 470, 3, 1)}${cloud(330, 548, 3, 1)}${cloud(640, 490, 3, 1)}
    ${wordmark(name, 64, 118, '#fff')}`,
  );
}

/** One moment of the loading picture: the bird hops, its shadow breathes. `progress` runs from 0 to 1. */
export function hop(palette: Palette, progress: number): string {
  const height = Math.abs(Math.sin(progress * Math.PI * 2));
  const squash = 1 - 0.1 * (1 - height) ** 6;
  const dots = [0, 1, 2].map(index => {
    const isLit = Math.floor(progress * 6) % 3 === index;
    return `<circle cx="${96 + index * 24}" cy="272" r="6" fill="${isLit ? palette.near : palette.far}"/>`;
  });
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 240 290" width="120" height="145"><rect width="240" height="290" fill="#fff"/>
    <ellipse cx="120" cy="242" rx="${52 - 20 * height}" ry="7" fill="#dcebe6"/>
    <g transform="translate(0 ${22 - 24 * height}) translate(120 220) scale(1 ${squash}) translate(-120 -220)">${bird(palette)}</g>${dots.join('')}</svg>`;
}

const square = (content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 240 240">${content}</svg>`;

/** The client's logo: the bird alone. */
export const sign = () => square(bird(MINT));

/** The bird stands before a signpost and does not know the way home. */
export const lost = () =>
  square(`<ellipse cx="120" cy="222" rx="104" ry="10" fill="#17393b" opacity=".12"/>
    <path d="M196 62v160" stroke="#a8703a" stroke-width="10" stroke-linecap="round"/>
    <path d="M150 74h62l18 14-18 14h-62z" fill="#ffc84a"/><path d="M228 112h-56l-18 14 18 14h56z" fill="#ff7a59"/>
    <path d="M166 88h36M178 126h36" stroke="#fff" stroke-width="5" stroke-linecap="round"/>
    <g transform="translate(-14 50) scale(.78)">${bird({ ...MINT, crest: '#1f6168' })}</g>
    <path d="M132 54c0-10 7-16 15-16s14 6 14 13c0 10-13 10-13 20" transform="translate(-34 -22)" stroke="#fff" stroke-width="8" stroke-linecap="round" fill="none"/><circle cx="114" cy="62" r="5" fill="#fff"/>`);

/** A wide picture with ground to stand on. */
const scene = (content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 400 260">
    <ellipse cx="200" cy="244" rx="170" ry="11" fill="#e3f1ec"/>
    ${content}</svg>`;

/** The bird looks for a page with a magnifying glass. */
export const searching = () =>
  scene(`<g transform="rotate(-8 96 150)"><rect x="40" y="78" width="112" height="148" rx="12" fill="#fff" stroke="#cfe6de" stroke-width="5"/><path d="M60 112h72M60 136h72M60 160h46" stroke="#cfe6de" stroke-width="8" stroke-linecap="round"/></g>
    <g transform="rotate(9 320 160)"><rect x="270" y="92" width="100" height="134" rx="12" fill="#fff" stroke="#cfe6de" stroke-width="5"/><path d="M292 128h56M292 152h56M292 176h34" stroke="#cfe6de" stroke-width="8" stroke-linecap="round"/></g>
    <g transform="translate(92 20) scale(.94)">${bird(MINT)}</g>
    <path d="m262 190 32 34" stroke="#a8703a" stroke-width="13" stroke-linecap="round"/>
    <circle cx="240" cy="166" r="33" fill="#dff3fa" fill-opacity=".75" stroke="#17393b" stroke-width="8"/><path d="M222 156q6-12 18-13" stroke="#fff" stroke-width="6" stroke-linecap="round" fill="none"/>`);

const NO_SIGNAL = `<g fill="none" stroke="#7d9a96" stroke-width="9" stroke-linecap="round">
    <path d="M274 84q36-30 72 0M288 102q22-18 44 0"/></g><circle cx="310" cy="122" r="7" fill="#7d9a96"/>
    <path d="m276 134 68-70" stroke="#ff7a59" stroke-width="9" stroke-linecap="round"/>`;

/** Shown without a network: the bird watches a film that is on its own computer. */
export const offline = () =>
  scene(`<g transform="translate(250 40) scale(1.05)" opacity=".95">${cloud(0, 0, 1.1).replaceAll('#fff', '#e3f1ec')}</g>${NO_SIGNAL}
    <g transform="translate(70 6) scale(.94)">${bird(MINT, '', { mood: 'smiling' })}</g>
    <g transform="translate(120 158)"><path d="M0 0h128l12 72H-12z" fill="#30868c"/><rect x="-20" y="70" width="168" height="13" rx="6" fill="#1f6168"/>
    <circle cx="64" cy="35" r="19" fill="#ffc84a"/><path d="M58 25v20l17-10z" fill="#17393b"/></g>`);

/** For a list that is still empty. */
export const emptyShelf = () =>
  scene(`<g transform="translate(104 -6) scale(.8)">${bird(MINT, '', { mood: 'thinking' })}</g>
    <path d="M84 170h232l22 74H62z" fill="#cfe6de"/><path d="M62 196h80q8 0 11 8l5 12q3 7 11 7h62q8 0 11-7l5-12q3-8 11-8h80v38q0 12-12 12H74q-12 0-12-12z" fill="#47c6a2"/>`);

const head = (mood: Mood, palette: Palette, ground: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="24 10 192 192"><path fill="${ground}" d="M24 10h192v192H24z"/>${bird(palette, '', { mood })}</svg>`;
export const avatar = () => head('smiling', MINT, '#d8f5e8');
/** The avatar of a student whom the client doesn't know. */
export const strangerAvatar = () =>
  head('asleep', { ...MINT, feather: '#b9c9c6', wing: '#a3b6b2', crest: '#7d9a96' }, '#eef3f2');

/** The bird in a mood, for a lesson that doesn't play just now. */
export const mood = (name: Mood) => square(bird(MINT, '', { mood: name }));

/** A placeholder for the teacher's video. */
export const teacher = () =>
  square(`<path d="M30 240c4-62 40-84 90-84s86 22 90 84z" fill="#30868c"/><path d="m94 160 26 32 26-32z" fill="#fff"/>
    <path d="M48 102c0-54 30-84 72-84s72 30 72 84c0 30-4 50-12 62H60c-8-12-12-32-12-62z" fill="#3a2f36"/>
    <path d="M104 134h32v28c-8 12-24 12-32 0z" fill="#f6c7aa"/><ellipse cx="120" cy="98" rx="46" ry="52" fill="#ffdcc4"/>
    <path d="M72 92c6-36 24-50 52-50 26 0 40 18 42 48-18-6-32-16-40-30-12 18-30 28-54 32z" fill="#3a2f36"/>
    <circle cx="102" cy="100" r="5"/><circle cx="140" cy="100" r="5"/><path d="M107 124q14 11 27 0" stroke="#a8402f" stroke-width="5" stroke-linecap="round" fill="none"/>`);

/** A shield with an exclamation mark: the client has blocked a page. */
export const guarded = () => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96">
    <path d="M48 5c12 9 24 13 37 13v28c0 22-14 37-37 46C25 83 11 68 11 46V18C24 18 36 14 48 5z" fill="#ffc84a"/>
    <path d="M48 5c12 9 24 13 37 13v28c0 22-14 37-37 46z" fill="#ffb23e"/>
    <path d="M48 28v25" stroke="#17393b" stroke-width="8" stroke-linecap="round"/><circle cx="48" cy="68" r="5" fill="#17393b"/></svg>`;

/** A few words as a picture, so that they look the same on every computer. */
export const caption = (
  words: string,
  [width, height]: readonly [number, number],
  color: string,
  edge = '',
) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width}" height="${height}">${letters(
    words,
    {
      size: height * 0.86,
      at: [width / 2, height * 0.8],
      fill: color,
      edge: edge ? { color: edge, width: height * 0.16 } : undefined,
    },
  )}</svg>`;

/** A coin, which a right answer earns. */
export const credit = () =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96">${coin(48, 48)}</svg>`;

/** One digit of the number of coins. */
export function figure(digit: number): string {
  const edge = { color: '#b25c0c', width: 9 };
  const outline = letters(String(digit), {
    size: 76,
    at: [26, 62],
    fill: '#ffd75e',
    edge,
    family: 'poetsen-one',
  });
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 52 72">${outline}</svg>`;
}

export const cross = () =>
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24"><path d="M6 6l12 12M18 6 6 18" stroke="#fff" stroke-width="3" stroke-linecap="round"/></svg>';
