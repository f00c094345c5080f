/** Things that the bird has with it: each is the content of an SVG element, about its own middle. */
const place = (x: number, y: number, size: number, turn: number, drawing: string) =>
  `<g transform="translate(${x} ${y}) rotate(${turn}) scale(${size})">${drawing}</g>`;
type Prop = (x: number, y: number, size?: number, turn?: number) => string;
const prop =
  (drawing: string): Prop =>
  (x, y, size = 1, turn = 0) =>
    place(x, y, size, turn, drawing);

export const pencil = prop(
  `<path d="M-8-40H8v62L0 42-8 22z" fill="#ffc84a"/><path d="M-8-40H8v12H-8z" fill="#ff7a59"/><path d="M-8 22H8L0 42z" fill="#ffe9c9"/><path d="m-3 35 3 7 3-7z" fill="#17393b"/>`,
);
export const notebook = prop(
  `<rect x="-30" y="-36" width="60" height="72" rx="8" fill="#ff7a59"/><rect x="-20" y="-36" width="50" height="72" rx="6" fill="#fff7e6"/>
  <path d="M-10-18h28M-10-4h28" stroke="#e2c79a" stroke-width="5" stroke-linecap="round"/><path d="m-6 16 8 8 16-18" fill="none" stroke="#2fae6d" stroke-width="8" stroke-linecap="round" stroke-linejoin="round"/>`,
);
export const loudspeaker = prop(
  `<path d="M-34-10h18l34-22v64l-34-22h-18z" fill="#ffc84a"/><path d="M18-32q12 32 0 64z" fill="#f5b21c"/><path d="M-24 10h14l6 24h-14z" fill="#ff7a59"/>
  <path d="M32-14q8 14 0 28M42-24q14 24 0 48" fill="none" stroke="#fff" stroke-width="6" stroke-linecap="round"/>`,
);
export const flag = prop(
  `<path d="M-4-60v112" stroke="#a8703a" stroke-width="8" stroke-linecap="round"/><path d="M0-58q24-12 40 0t34 0v38q-18 12-34 0t-40 0z" fill="#ff7a59"/><path d="m36-52 4 8 9 1-7 6 2 9-8-4-8 4 2-9-7-6 9-1z" fill="#ffe9a6"/>`,
);
export const thumb = prop(
  `<path d="M-14 34h34q12 0 12-11 0-5-3-8 8-3 7-12 0-5-4-8 6-4 4-11-2-8-11-8H8c4-14 4-26-5-28-8-2-8 10-13 20-5 9-14 12-14 12v42z" fill="#ffcf9e" stroke="#d98a4e" stroke-width="4" stroke-linejoin="round"/><rect x="-38" y="-10" width="20" height="48" rx="6" fill="#47c6a2"/>`,
);
export const pattingHand = prop(
  `<path d="M-46 2q-4-18 14-20l50-4q30 0 34 20 2 14-14 15l-64 3q-16 0-20-14z" fill="#ffcf9e" stroke="#d98a4e" stroke-width="4"/><path d="M44-18q22-6 30-22l22 22q-14 20-44 26z" fill="#6fb7e8"/><path d="M-26 2q16 4 32 0" fill="none" stroke="#d98a4e" stroke-width="4" stroke-linecap="round"/>`,
);
export const clock = prop(
  `<circle r="26" fill="#ff7a59"/><circle r="20" fill="#fff"/><path d="M0-12V0l9 6" fill="none" stroke="#17393b" stroke-width="5" stroke-linecap="round" stroke-linejoin="round"/><circle cx="-18" cy="-24" r="8" fill="#ffc84a"/><circle cx="18" cy="-24" r="8" fill="#ffc84a"/>`,
);
export const flower = prop(
  `${[0, 72, 144, 216, 288].map(turn => `<ellipse transform="rotate(${turn})" cy="-15" rx="10" ry="14" fill="#ff9d86"/>`).join('')}<circle r="9" fill="#ffe07a"/>`,
);
export const dreams = prop(
  `<g fill="none" stroke="#fff" stroke-width="6" stroke-linecap="round" stroke-linejoin="round"><path d="M-20 14h16l-16 18h16"/><path d="M6-14h20L6 8h20"/></g>`,
);
export const crown = prop(
  `<path d="M-44 24-52-20l26 16L0-34 26-4l26-16-8 44z" fill="#ffc84a" stroke="#e09a10" stroke-width="5" stroke-linejoin="round"/><circle cy="-36" r="8" fill="#ff7a59"/><circle cx="-52" cy="-22" r="6" fill="#ff7a59"/><circle cx="52" cy="-22" r="6" fill="#ff7a59"/><rect x="-40" y="10" width="80" height="9" rx="4" fill="#fff3c4"/>`,
);
export const coin = prop(
  `<circle r="46" fill="#e09a10"/><circle r="41" fill="#ffc84a"/><circle r="31" fill="none" stroke="#f5b21c" stroke-width="5"/><path d="M0-22 6.500-7 22-6 10 4 14 20 0 11-14 20-10 4-22-6-6.500-7z" fill="#fff3c4"/><path d="M-32-18q8-16 24-20" fill="none" stroke="#fff" stroke-width="6" stroke-linecap="round" opacity=".7"/>`,
);
