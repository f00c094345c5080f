/** Compares the client's player for downloaded lessons with the browser's own player, on the same playlist. */
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import type { DrivenClient } from '../driver/client';
import { startStandIn } from '../scripts/stand-in';
import { openClient } from './client';
import { median } from './measuring';
import { readMemoryMB, readProcessorSeconds } from './processes';

/**
 * `first`, `seek`, `load`, `room`: how many times as much as the browser's own player needs. `room` is the processor
 * time of the room for downloaded lessons, which shows two parts of the film. `memoryMB`: how much it grows in an hour. Some
 * computers have only 4000 MB in all.
 */
export const LIMITS = { first: 1.3, seek: 1.2, load: 1.5, room: 2, memoryMB: 100 };

const FILM_FOLDER = fileURLToPath(new URL('../service/offline/film/', import.meta.url));
const ROUND_COUNT = 9;
/** Far from each other, so that none is loaded yet. */
const SEEK_SECONDS = [50, 3, 70, 20];
const WATCH_MS = 5000;
/** Makes 25 frames a second of the film's ten. */
const LESSON_RATE = 2.5;
/** A minute after its start, the client downloads the packages of coming lessons. That may affect two rounds. */
const LOAD_ROUND_COUNT = 5;
/** How often the film is repeated to make an hour of lesson, which plays as fast as the browser can. */
const REPEAT_COUNT = 45;
const FASTEST_RATE = 16;
const PLAYING_TIME_MS = (REPEAT_COUNT * 80 * 1000) / FASTEST_RATE;

type Kind = 'client' | 'room' | 'browser';

export async function measureFilm() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-film-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  const client = openClient(folder);
  try {
    await client.findPage('/student/home', 30_000);
    const lessonFolder = await writeLesson(join(folder, 'lesson'));
    const pageId = await client.scene('openRoom', join(lessonFolder, 'page.html'), {});
    await client.findPage('page.html');
    const filmPage = new FilmPage(client, pageId, lessonFolder);
    // Each time is compared with its counterpart of the same round, because a busy moment of the computer affects both.
    const ratios = {
      first: [] as number[],
      seek: [] as number[],
      load: [] as number[],
      room: [] as number[],
    };
    for (let round = 0; round < ROUND_COUNT; round++) {
      const clientTimes = await filmPage.measureTimes('client');
      const browserTimes = await filmPage.measureTimes('browser');
      ratios.first.push(clientTimes.first / browserTimes.first);
      ratios.seek.push(...clientTimes.seeks.map((time, index) => time / browserTimes.seeks[index]!));
    }
    for (let round = 0; round < LOAD_ROUND_COUNT; round++) {
      const browserSeconds = await filmPage.measureProcessorTime('browser');
      ratios.load.push((await filmPage.measureProcessorTime('client')) / browserSeconds);
      ratios.room.push((await filmPage.measureProcessorTime('room')) / browserSeconds);
    }
    return {
      first: median(ratios.first),
      seek: median(ratios.seek),
      load: median(ratios.load),
      room: median(ratios.room),
      memoryMB: await filmPage.measureMemoryGrowth(),
    };
  } finally {
    await client.quit();
    await service.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

async function writeLesson(lessonFolder: string): Promise<string> {
  mkdirSync(lessonFolder);
  for (const file of readdirSync(FILM_FOLDER)) {
    cpSync(join(FILM_FOLDER, file), join(lessonFolder, file.replace('.mpegts', '.ts')));
  }
  const [head, ...segments] = readFileSync(join(FILM_FOLDER, 'index.m3u8'), 'utf8').split(/(?=#EXTINF)/);
  const allSegments = segments.join('').replace('#EXT-X-ENDLIST\n', '');
  writeFileSync(
    join(lessonFolder, 'hour.m3u8'),
    `${head}${allSegments.repeat(REPEAT_COUNT)}#EXT-X-ENDLIST\n`,
  );
  const { outputFiles } = await build({
    entryPoints: [fileURLToPath(new URL('./film-page.ts', import.meta.url))],
    bundle: true,
    write: false,
  });
  writeFileSync(join(lessonFolder, 'page.js'), outputFiles[0]!.text);
  writeFileSync(
    join(lessonFolder, 'page.html'),
    '<meta charset="utf-8"><body><script src="page.js"></script>',
  );
  return lessonFolder;
}

class FilmPage {
  constructor(
    private readonly client: DrivenClient,
    private readonly pageId: number,
    private readonly lessonFolder: string,
  ) {}

  private call = (code: string) => this.client.run(this.pageId, `film.${code}`) as Promise<number>;
  private open = (kind: Kind, name = 'index.m3u8') =>
    this.call(`open('${kind}', ${JSON.stringify(`${this.lessonFolder}/${name}`)})`);

  async measureTimes(kind: Kind): Promise<{ first: number; seeks: number[] }> {
    const first = await this.open(kind);
    const seeks: number[] = [];
    for (const second of SEEK_SECONDS) seeks.push(await this.call(`seek(${second})`));
    await this.call('close()');
    return { first, seeks };
  }

  /** The processor time that all processes of the client use while the lesson plays, in seconds. */
  async measureProcessorTime(kind: Kind): Promise<number> {
    await this.open(kind);
    await this.call(`speedUp(${LESSON_RATE})`);
    await delay(1000);
    const secondsBefore = readProcessorSeconds(this.client.process.pid!);
    await delay(WATCH_MS);
    const usedSeconds = readProcessorSeconds(this.client.process.pid!) - secondsBefore;
    await this.call('close()');
    return usedSeconds;
  }

  async measureMemoryGrowth(): Promise<number> {
    const measureMemory = async () => {
      await this.client.scene('collectGarbage');
      await delay(2000);
      return readMemoryMB(this.client.process.pid!);
    };
    await this.open('client', 'hour.m3u8');
    await this.call(`speedUp(${FASTEST_RATE})`);
    // By then the player has loaded as many segments as it ever keeps.
    await delay(PLAYING_TIME_MS / 10);
    const memoryBeforeMB = await measureMemory();
    await delay(PLAYING_TIME_MS * 0.8);
    const growthMB = (await measureMemory()) - memoryBeforeMB;
    await this.call('close()');
    return growthMB;
  }
}
