import {
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import {
  ALL_FORMATS,
  BufferSource,
  BufferTarget,
  Conversion,
  Input,
  MpegTsOutputFormat,
  Output,
} from 'mediabunny';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Page } from '../../src/shell/types';
import { listBrowserPids } from '../support/browser-leftovers';
import { colorAt } from '../support/pixels';
import { createFolder, type RealShell, startRealShell } from '../support/real-shell';
import { removeFolder } from '../support/remove-folder';

const FILM_FOLDER = fileURLToPath(new URL('../../service/offline/film/', import.meta.url));
const filmsFolder = createFolder();
/** Blanks, signs and Chinese letters, as in the folders of students, which bear their names. */
const folder = join(filmsFolder, '课程 100%#1');
const playlistText = readFileSync(join(FILM_FOLDER, 'index.m3u8'), 'utf8');
let real: RealShell;
let page: Page;

beforeAll(async () => {
  real = await startRealShell(undefined, [
    ['disable-web-security', ''],
    ['autoplay-policy', 'no-user-gesture-required'],
  ]);
  mkdirSync(folder, { recursive: true });
  await build({
    entryPoints: [fileURLToPath(new URL('./entry.ts', import.meta.url))],
    bundle: true,
    outdir: folder,
  });
  writeFileSync(join(folder, 'page.html'), '<meta charset="utf-8"><body><script src="entry.js"></script>');
  real.shell.network.allowFiles(folder);
  ({ page } = real.shell.windows.create({ width: 400, height: 300 }));
  await page.loadURL(pathToFileURL(join(folder, 'page.html')).href);
});
afterAll(async () => {
  await real[Symbol.asyncDispose]();
  removeFolder(filmsFolder);
});

/** Makes a film of seven pieces of 12 seconds, the last one of 8, and damages it. Returns the path of its playlist. */
function createFilm(name: string, damage: (lessonFolder: string) => void, playlist = playlistText): string {
  const lessonFolder = join(folder, name);
  mkdirSync(lessonFolder, { recursive: true });
  for (const file of readdirSync(FILM_FOLDER)) {
    cpSync(join(FILM_FOLDER, file), join(lessonFolder, file.replace('.mpegts', '.ts')));
  }
  damage(lessonFolder);
  writeFileSync(
    join(lessonFolder, 'play.m3u8'),
    playlist.replace(/^seg-/gm, `${lessonFolder.replaceAll('\\', '/')}/seg-`),
  );
  return join(lessonFolder, 'play.m3u8');
}

const callInPage = (functionName: string, ...values: unknown[]) =>
  page.executeJavaScript(`${functionName}(${values.map(value => JSON.stringify(value)).join()})`);

/** The colours in the middle of the courseware's second page, and of the teacher's part. */
const LEAF = [166, 214, 158];
const SKIN = [255, 220, 196];
const WHITE = [255, 255, 255];
const isNear = (colour: readonly number[], expected: readonly number[]) =>
  colour.every((value, index) => Math.abs(value - expected[index]!) < 16);

const START_EVENTS = ['onPrepared', 'onFirstVideo', 'onSeekCompleted'];
const emptyFile = (lessonFolder: string, name: string) => truncateSync(join(lessonFolder, name), 0);

/** Damages the last piece but one. The last one gets so many empty packets that the browser fails while it reads them. */
function damageBeforeLongPiece(lessonFolder: string): void {
  const [damaged, long] = ['seg-5.ts', 'seg-6.ts'].map(name => join(lessonFolder, name)) as [string, string];
  writeFileSync(damaged, readFileSync(damaged).fill(0, 50_000, 70_000));
  const packet = Buffer.alloc(188);
  packet.writeUInt32BE(0x471fff10);
  writeFileSync(long, Buffer.alloc(100_000 * packet.length, packet), { flag: 'a' });
}

test.for<
  [name: string, startSecond: number, damage: (lessonFolder: string) => void, expectedEvents: unknown[]]
>([
  ['a whole film plays to its last second', 76, () => {}, [...START_EVENTS, 'onCompleted 80']],
  ['a seek to the very end ends the film too', 80, () => {}, [...START_EVENTS, 'onCompleted 80']],
  [
    'a seek to the end ends a film that is shorter than its playlist says',
    80,
    lessonFolder => truncateSync(join(lessonFolder, 'seg-6.ts'), 90_007),
    [...START_EVENTS, 'onCompleted 80'],
  ],
  [
    'the gap after a truncated piece is skipped, and the next piece keeps its time',
    63,
    lessonFolder => truncateSync(join(lessonFolder, 'seg-5.ts'), 120_007),
    [...START_EVENTS, expect.stringMatching(/^onSkipped 6\d-72$/), 'onCompleted 80'],
  ],
  [
    'an empty piece is passed over',
    58,
    lessonFolder => emptyFile(lessonFolder, 'seg-5.ts'),
    [...START_EVENTS, 'onSkipped 59-72', 'onCompleted 80'],
  ],
  [
    'a film goes on after a seek to the last pictures before an empty piece',
    59.5,
    lessonFolder => emptyFile(lessonFolder, 'seg-5.ts'),
    ['onPrepared', 'onFirstVideo', 'onSkipped 59-72', 'onSeekCompleted', 'onCompleted 80'],
  ],
  [
    'a minute of empty pieces is passed over',
    5,
    lessonFolder => [1, 2, 3, 4, 5].map(place => emptyFile(lessonFolder, `seg-${place}.ts`)),
    [...START_EVENTS, 'onSkipped 11-72', 'onCompleted 80'],
  ],
  [
    'a film whose first piece the browser refuses begins with the second one',
    76,
    lessonFolder => {
      const first = join(lessonFolder, 'seg-0.ts');
      // One byte of its sound. Played as a piece without sound, it would silence the whole film.
      writeFileSync(first, readFileSync(first).fill(0xff, 19_010, 19_011));
    },
    ['onPrepared', 'onSkipped 0-12', 'onFirstVideo', 'onSeekCompleted', 'onCompleted 80'],
  ],
  [
    'a piece that cannot be decoded is left out, but not the one that is being added meanwhile',
    62,
    damageBeforeLongPiece,
    [...START_EVENTS, expect.stringMatching(/^onSkipped 6\d-72$/), 'onCompleted 80'],
  ],
  [
    'a piece with which the clock of the recording starts anew plays like any other',
    58,
    lessonFolder => cpSync(join(lessonFolder, 'seg-0.ts'), join(lessonFolder, 'seg-5.ts')),
    [...START_EVENTS, 'onCompleted 80'],
  ],
  [
    'a film without its last pieces plays as far as it can, and then reports an error',
    58,
    lessonFolder => ['seg-5.ts', 'seg-6.ts'].map(name => emptyFile(lessonFolder, name)),
    [...START_EVENTS, 'onError'],
  ],
])('%s', async ([name, startSecond, damage, expectedEvents], { expect }) => {
  expect(await callInPage('playToEnd', createFilm(name, damage), startSecond)).toEqual(expectedEvents);
});

test.each([{ start: 3000 }, { seek: 3000 }])('a film that opens beyond its end ends (%o)', async early => {
  const playlistPath = createFilm('early', () => {});
  expect((await callInPage('playToEnd', playlistPath, 80, early)).at(-1)).toMatch('onCompleted');
});

test('a film that a page starts again while its playlist is being read plays on', async () => {
  const playlistPath = createFilm('again', () => {});
  const events = await callInPage('playToEnd', playlistPath, 68, { again: 20 });
  expect(events).toEqual([...START_EVENTS, 'onCompleted 80']);
});

test.runIf(process.platform === 'linux')(
  "a film keeps playing when the browser's audio service crashes",
  async () => {
    const whenPlayed = callInPage(
      'playToEnd',
      createFilm('sound', () => {}),
      73,
    );
    await delay(1000);
    const listServices = () =>
      listBrowserPids(real.shell.application.profileFolder, 'audio.mojom.AudioService');
    await expect.poll(listServices).toHaveLength(1);
    process.kill(Number(listServices()[0]), 'SIGKILL');
    expect(await whenPlayed).toEqual([...START_EVENTS, 'onCompleted 80']);
  },
);

test('a film whose drive was gone for a moment plays without interruption', async () => {
  const playlistPath = createFilm('away', () => {});
  const piecePath = join(dirname(playlistPath), 'seg-5.ts');
  renameSync(piecePath, `${piecePath}.away`);
  const whenPlayed = callInPage('playToEnd', playlistPath, 45);
  await delay(2000);
  renameSync(`${piecePath}.away`, piecePath);
  expect(await whenPlayed).toEqual([...START_EVENTS, 'onCompleted 80']);
});

test('a film without sound plays to its end', async () => {
  const pieceNames = readdirSync(FILM_FOLDER).filter(name => name.endsWith('.mpegts'));
  const film = Buffer.concat(pieceNames.map(name => readFileSync(join(FILM_FOLDER, name))));
  const input = new Input({ formats: ALL_FORMATS, source: new BufferSource(film) });
  const target = new BufferTarget();
  const output = new Output({ format: new MpegTsOutputFormat(), target });
  const conversion = await Conversion.init({ input, output, audio: { discard: true }, showWarnings: false });
  await conversion.execute();
  const silentPath = createFilm(
    'silent',
    lessonFolder => writeFileSync(join(lessonFolder, 'seg-0.ts'), new Uint8Array(target.buffer!)),
    '#EXTM3U\n#EXTINF:80,\nseg-0.ts\n#EXT-X-ENDLIST\n',
  );
  expect(await callInPage('playToEnd', silentPath, 70)).toEqual([...START_EVENTS, 'onCompleted 80']);
});

test('a truncated playlist ends with an error, not as a finished lesson; a missing one fails at once', async () => {
  const cutPath = createFilm('cut', () => {}, playlistText.slice(0, playlistText.indexOf('seg-2.ts') + 8));
  expect(await callInPage('playToEnd', cutPath, 33)).toEqual([...START_EVENTS, 'onError']);
  expect(await callInPage('playToEnd', join(folder, 'nowhere.m3u8'), 0)).toEqual(['onError']);
});

test.each(['I420', 'NV12', 'BGRX'])(
  'a film with frames of format %s is drawn in two places, each with its own part, even after the graphics context was lost',
  async format => {
    const playlistPath = createFilm(format, () => {});
    const [courseware, teacher] = (await callInPage('drawInTwoPlaces', playlistPath, format)) as number[][];
    expect(isNear(courseware!, LEAF), `${courseware}`).toBe(true);
    expect(isNear(teacher!, SKIN), `${teacher}`).toBe(true);
  },
);

test('an older page plays the stored playlist, and is told its start, its length and its end', async () => {
  const playlistPath = createFilm('older', () => {}, '');
  writeFileSync(playlistPath, Buffer.from(playlistText).toString('base64'));
  const events = await callInPage('playInOlderPage', playlistPath);
  expect(events).toEqual(['not watching', 'code 0', 'length 80', 'start', 'watching', 'not watching']);
  const picture = await (await page.capture()).toPNG();
  expect(isNear(colorAt(picture, 140, 30), SKIN)).toBe(true);
  expect(colorAt(picture, 110, 10), 'nothing of the teacher is seen beside the courseware').toEqual(WHITE);
});
