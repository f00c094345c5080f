/**
 * Draws the pictures that the pages show from `drawings.ts`. Run by hand after a change there:
 * `npx tsx artwork/render.ts [edition ...]`, by default all editions. Needs ImageMagick and an installed browser.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { DIGIT_FILES } from '../pages/overlays/ai/digit-files';
import { findBrowser } from '../src/shell/engine/find-browser';
import { MINT, type Palette } from './bird';
import {
  avatar,
  caption,
  credit,
  cross,
  emptyShelf,
  evening,
  figure,
  guarded,
  hop,
  lost,
  mood,
  morning,
  offline,
  searching,
  sign,
  strangerAvatar,
  teacher,
} from './drawings';

const LAUNCH_PALETTES: Record<string, Palette> = {
  Orvane: MINT,
  Pirna: { ...MINT, sky: '#5b9be6', horizon: '#dcebfb', far: '#93bff0', near: '#2f5f9e' },
  Selu: { ...MINT, sky: '#ff9d6e', horizon: '#ffe9d8', far: '#ffc19c', near: '#b4553a' },
  Fenmar: { ...MINT, sky: '#3fb6c9', horizon: '#d8f3f6', far: '#86d3de', near: '#1f6f80' },
  Bistel: { ...MINT, sky: '#8bbf4d', horizon: '#ecf6da', far: '#b5d889', near: '#4d7a2a' },
  Dorv: { ...MINT, sky: '#e9a93c', horizon: '#fdf0d3', far: '#f3cb84', near: '#9a6418' },
  OrvaneAPP: { ...MINT, sky: '#2fae9b', horizon: '#d5f2ec' },
};
const LOADING_PALETTES: Record<string, Palette> = {
  ...Object.fromEntries(
    ['Pirna', 'Selu', 'Fenmar', 'Dorv'].map(edition => [edition, LAUNCH_PALETTES[edition]!]),
  ),
  Orvane: MINT,
  OrvaneAPP: MINT,
  common: MINT,
  vrell: { ...MINT, feather: '#7f9cf0', wing: '#6883dc', crest: '#3f55ad', far: '#c4cff8', near: '#3f55ad' },
};
/** Editions in whose pictures the product has another name than the edition. */
const PRODUCT_NAMES: Record<string, string> = { Orvane: 'Velmora', OrvaneAPP: 'Velmora' };

const offlineHomeDrawings = { offline, 'empty-shelf': emptyShelf, 'stranger-avatar': strangerAvatar };

/** What lies over a downloaded lesson while it doesn't play. */
const lessonDrawings = {
  'loading-courseware': () => mood('smiling'),
  'just-coming': () => mood('awake'),
  'stop-living': () => mood('thinking'),
  'class-over': () => mood('cheering'),
  'load-fail': lost,
  teacher,
};

const pagesFolder = fileURLToPath(new URL('../pages/', import.meta.url));
const tempFolder = mkdtempSync(join(tmpdir(), 'artwork-'));

mkdirSync(join(pagesFolder, 'kit/pictures'), { recursive: true });
for (const [name, drawing] of Object.entries({ sign, lost, searching, guarded, avatar })) {
  writeFileSync(join(pagesFolder, `kit/pictures/${name}.svg`), drawing());
}
mkdirSync(join(pagesFolder, 'offline-home/pictures'), { recursive: true });
for (const [name, drawing] of Object.entries(offlineHomeDrawings)) {
  writeFileSync(join(pagesFolder, `offline-home/pictures/${name}.svg`), drawing());
}
mkdirSync(join(pagesFolder, 'offline-room/areas/pictures'), { recursive: true });
for (const [name, drawing] of Object.entries(lessonDrawings)) {
  writeFileSync(join(pagesFolder, `offline-room/areas/pictures/${name}.svg`), drawing());
}
const captions = {
  'label-title': caption('获得称号', [240, 56], '#ffe07a', '#a85c08'),
  l_cuoti: caption('错题提醒', [112, 26], '#fff'),
  l_hudong: caption('互动提醒', [112, 26], '#fff'),
};
mkdirSync(join(pagesFolder, 'overlays/live/pictures'), { recursive: true });
for (const [name, drawing] of Object.entries(captions)) {
  writeFileSync(join(pagesFolder, `overlays/live/pictures/${name}.svg`), drawing);
}

const overlayPicturesFolder = join(pagesFolder, 'overlays/ai/public/assets');
writeFileSync(join(overlayPicturesFolder, 'cross-e2b96c66.svg'), cross());
writeStill(credit(), join(overlayPicturesFolder, 'credit-6df94d41.png'), 600, 600);
for (const [digit, name] of DIGIT_FILES.entries()) {
  writeFileSync(join(overlayPicturesFolder, name), figure(digit));
}

for (const [edition, palette] of selectPalettes(LAUNCH_PALETTES)) {
  const name = PRODUCT_NAMES[edition] ?? edition;
  const folder = join(pagesFolder, 'launch/pictures', edition);
  mkdirSync(folder, { recursive: true });
  if (edition === 'Orvane') {
    writeStill(morning(name, palette), join(folder, 'launch1.jpg'));
    writeStill(evening(name, palette), join(folder, 'launch2.jpg'));
  } else {
    writeStill(morning(name, palette), join(folder, 'launch.png'));
  }
}
for (const [edition, palette] of selectPalettes(LOADING_PALETTES)) {
  const folder = join(pagesFolder, 'loading/pictures', edition);
  mkdirSync(folder, { recursive: true });
  writeAnimation(palette, join(folder, 'loading.gif'));
}
rmSync(tempFolder, { recursive: true });

function selectPalettes(palettes: Record<string, Palette>): [string, Palette][] {
  const editions = process.argv.slice(2);
  return Object.entries(palettes).filter(([edition]) => editions.length === 0 || editions.includes(edition));
}

function writeStill(svg: string, path: string, width = 960, height = 600): void {
  const pngPath = photograph(`<style>svg{display:block;width:${width}px}</style>${svg}`, width, height);
  execFileSync('convert', [
    pngPath,
    ...(path.endsWith('.png') ? ['+dither', '-colors', '200'] : ['-quality', '86']),
    path,
  ]);
}

function writeAnimation(palette: Palette, path: string): void {
  const frames = Array.from({ length: 24 }, (_, index) => hop(palette, index / 24));
  const stripPath = photograph(
    `<style>body{display:flex}svg{flex:none}</style>${frames.join('')}`,
    24 * 120,
    145,
  );
  execFileSync('convert', [
    stripPath,
    '-crop',
    '240x290',
    '+repage',
    '-set',
    'delay',
    '4',
    '-loop',
    '0',
    '-layers',
    'OptimizeFrame',
    '+dither',
    '-colors',
    '64',
    path,
  ]);
}

/** Takes a screenshot at twice the page's size, for high-density screens. */
function photograph(html: string, width: number, height: number): string {
  const pagePath = join(tempFolder, 'page.html');
  const picturePath = join(tempFolder, 'picture.png');
  writeFileSync(pagePath, `<!doctype html><meta charset="utf-8"><style>body{margin:0}</style>${html}`);
  const rootSwitches = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  execFileSync(
    findBrowser()!,
    [
      '--headless',
      ...rootSwitches,
      `--user-data-dir=${join(tempFolder, 'profile')}`,
      '--force-device-scale-factor=2',
      '--default-background-color=00000000',
      `--screenshot=${picturePath}`,
      `--window-size=${width},${height}`,
      `file://${pagePath}`,
    ],
    { stdio: 'ignore' },
  );
  return picturePath;
}
