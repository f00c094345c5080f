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
import { memoryOf, workOf } from './processes';

/**
 * `first`, `seek`, `load`, `room`: how many times as much as the browser's own player needs. `room` is the processor
 * time of the room for downloaded lessons, which shows two parts of the film. `memory`: MB more after an hour. Some
 * computers have only 4000 MB in all.
 */
export const LIMITS = { first: 1.3, seek: 1.2, load: 1.5, room: 2, memory: 100 };

const FILM = fileURLToPath(new URL('../service/offline/film/', import.meta.url));
const ROUNDS = 9;
/** The places to seek, in seconds: far from each other, so that none is loaded yet. */
const SECONDS = [50, 3, 70, 20];
const WATCHED = 5000;
/** Makes 25 frames a second of the film's ten. */
const LESSON_RATE = 2.5;
/** A minute after its start, the client downloads the packages of coming lessons. That may affect two rounds. */
const LOAD_ROUNDS = 5;
/** How often the film is repeated to make an hour of lesson, which plays as fast as the browser can. */
const REPEATS = 45;
const RATE = 16;
const HOUR = (REPEATS * 80 * 1000) / RATE;

type Kind = 'ours' | 'room' | 'bare';

export async function measureFilm() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-film-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  const client = openClient(folder);
  try {
    await client.page('/student/home', 30_000);
    const lesson = await layOut(join(folder, 'lesson'));
    const page = await client.scene('openRoom', join(lesson, 'page.html'), {});
    await client.page('page.html');
    const cinema = new Cinema(client, page, lesson);
    // Each time is compared with its counterpart of the same round, because a busy moment of the computer affects both.
    const ratios = {
      first: [] as number[],
      seek: [] as number[],
      load: [] as number[],
      room: [] as number[],
    };
    for (let round = 0; round < ROUNDS; round++) {
      const ours = await cinema.times('ours');
      const bare = await cinema.times('bare');
      ratios.first.push(ours.first / bare.first);
      ratios.seek.push(...ours.seeks.map((time, index) => time / bare.seeks[index]!));
    }
    for (let round = 0; round < LOAD_ROUNDS; round++) {
      const bare = await cinema.load('bare');
      ratios.load.push((await cinema.load('ours')) / bare);
      ratios.room.push((await cinema.load('room')) / bare);
    }
    return {
      first: median(ratios.first),
      seek: median(ratios.seek),
      load: median(ratios.load),
      room: median(ratios.room),
      memory: await cinema.growth(),
    };
  } finally {
    await client.quit();
    await service.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

async function layOut(lesson: string): Promise<string> {
  mkdirSync(lesson);
  for (const file of readdirSync(FILM)) {
    cpSync(join(FILM, file), join(lesson, file.replace('.mpegts', '.ts')));
  }
  const [head, ...pieces] = readFileSync(join(FILM, 'index.m3u8'), 'utf8').split(/(?=#EXTINF)/);
  const all = pieces.join('').replace('#EXT-X-ENDLIST\n', '');
  writeFileSync(join(lesson, 'hour.m3u8'), `${head}${all.repeat(REPEATS)}#EXT-X-ENDLIST\n`);
  const { outputFiles } = await build({
    entryPoints: [fileURLToPath(new URL('./film-page.ts', import.meta.url))],
    bundle: true,
    write: false,
  });
  writeFileSync(join(lesson, 'page.js'), outputFiles[0]!.text);
  writeFileSync(join(lesson, 'page.html'), '<meta charset="utf-8"><body><script src="page.js"></script>');
  return lesson;
}

class Cinema {
  constructor(
    private readonly client: DrivenClient,
    private readonly page: number,
    private readonly lesson: string,
  ) {}

  private call = (code: string) => this.client.run(this.page, `film.${code}`) as Promise<number>;
  private open = (kind: Kind, name = 'index.m3u8') =>
    this.call(`open('${kind}', ${JSON.stringify(`${this.lesson}/${name}`)})`);

  async times(kind: Kind): Promise<{ first: number; seeks: number[] }> {
    const first = await this.open(kind);
    const seeks: number[] = [];
    for (const second of SECONDS) seeks.push(await this.call(`seek(${second})`));
    await this.call('close()');
    return { first, seeks };
  }

  /** The processor time that all processes of the client use while the lesson plays, in seconds. */
  async load(kind: Kind): Promise<number> {
    await this.open(kind);
    await this.call(`speedUp(${LESSON_RATE})`);
    await delay(1000);
    const before = workOf(this.client.process.pid!);
    await delay(WATCHED);
    const load = workOf(this.client.process.pid!) - before;
    await this.call('close()');
    return load;
  }

  async growth(): Promise<number> {
    const used = async () => {
      await this.client.scene('collectGarbage');
      await delay(2000);
      return memoryOf(this.client.process.pid!);
    };
    await this.open('ours', 'hour.m3u8');
    await this.call(`speedUp(${RATE})`);
    // By then the player has loaded as many pieces as it ever keeps.
    await delay(HOUR / 10);
    const before = await used();
    await delay(HOUR * 0.8);
    const growth = (await used()) - before;
    await this.call('close()');
    return growth;
  }
}
