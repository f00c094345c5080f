/**
 * Photographs moments of an animation side by side: `npx tsx artwork/contact-sheet.ts OUT.png FILE.lottie.ts ...`.
 * Shows twelve moments of each animation, on a ground like the dimmed lesson that it lies over in the client.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { findBrowser } from '../src/shell/engine/find-browser';
import type { animation } from './lottie';

const MOMENT_COUNT = 12;
const COLUMN_COUNT = 4;
const FILM_WIDTH = 400;

const [outPath, ...filmPaths] = process.argv.slice(2);
const playerPath = createRequire(import.meta.url).resolve('lottie-web/build/player/lottie_svg.min.js');
const films = await Promise.all(
  filmPaths.map(async path => {
    const { default: film } = await import(pathToFileURL(resolve(path)).href);
    return film as ReturnType<typeof animation>;
  }),
);
const heightOf = (film: (typeof films)[number]) => Math.round((FILM_WIDTH * film.h) / film.w);
const rowCount = Math.ceil(MOMENT_COUNT / COLUMN_COUNT);
const sheetHeight = films.reduce((sum, film) => sum + rowCount * (heightOf(film) + 8), 0);

const momentHtml = (film: (typeof films)[number], index: number) => {
  // The last picture is the animation's last frame, which is all that weak computers show.
  const lastFrame = film.op - film.ip - 1;
  const frame = Math.round((index * lastFrame) / (MOMENT_COUNT - 1));
  return `<div style="width:${FILM_WIDTH}px;height:${heightOf(film)}px" data-film="${films.indexOf(film)}" data-frame="${frame}"></div>`;
};
const html = `<!doctype html><meta charset="utf-8"><style>body{margin:0;display:flex;flex-wrap:wrap;gap:8px;width:${COLUMN_COUNT * (FILM_WIDTH + 8)}px;background:#6f8f8c}div{background:#5a7774;overflow:hidden}</style>
${films.flatMap(film => Array.from({ length: MOMENT_COUNT }, (_, index) => momentHtml(film, index))).join('')}
<script>${readFileSync(playerPath, 'utf8')}</script>
<script>const films = ${JSON.stringify(films)};
lottie.setSubframeRendering(false);
for (const container of document.querySelectorAll('div')) {
  const animationData = structuredClone(films[container.dataset.film]);
  const player = lottie.loadAnimation({ container, renderer: 'svg', autoplay: false, animationData });
  player.goToAndStop(Number(container.dataset.frame), true);
}</script>`;

const tempFolder = mkdtempSync(join(tmpdir(), 'contact-sheet-'));
writeFileSync(join(tempFolder, 'page.html'), html);
execFileSync(
  findBrowser()!,
  [
    '--headless',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    `--user-data-dir=${join(tempFolder, 'profile')}`,
    `--screenshot=${resolve(outPath!)}`,
    `--window-size=${COLUMN_COUNT * (FILM_WIDTH + 8)},${sheetHeight}`,
    '--virtual-time-budget=2000',
    `file://${join(tempFolder, 'page.html')}`,
  ],
  { stdio: 'ignore' },
);
rmSync(tempFolder, { recursive: true });
