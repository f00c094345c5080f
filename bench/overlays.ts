/** What lies over a lesson: how soon it is there, whether it moves smoothly, and what it leaves behind. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import { type DrivenClient, waitFor } from '../driver/client';
import { PLACES } from '../pages/places';
import { APP_ROOT } from '../scripts/build';
import { startStandIn } from '../scripts/stand-in';
import { SIGNAL } from '../service/class/lessons';
import { overlaySignals } from '../service/class/overlay-signals';
import { openClient } from './client';
import { openLesson, teacher } from './lesson';
import { memoryOf } from './processes';
import { median } from './shell';

/** Milliseconds; frames a second; kB compressed; MB. */
export const LIMITS = { shown: 200, frames: 60, framesOnWeak: 30, code: 120, memory: 15 };

const OPENINGS = 11;
const IN_A_ROW = 200;
/** Until then the engines take room that they hold in reserve: that grows with no overlay that follows. */
const SETTLED = 60;
const BETWEEN = 2500;
const FILMS = 3;
/** The processes clear away in their own time. */
const LOOKS = 4;
const FILMED = 2500;
const OVERLAY = '/common-ui.html';
const EMPTY = 'empty';
const BOUNDS = { x: 0, y: 0, width: 1920, height: 1080 };

const FIRST_PAINT = `performance.getEntriesByName('first-paint').map(({ startTime }) => performance.timeOrigin + startTime)[0]`;
/** Frames a second that a page gets. */
const FRAMES = `new Promise(done => {
  let count = 0;
  const begin = performance.now();
  const next = () => performance.now() - begin < ${FILMED} ? (count++, requestAnimationFrame(next)) : done(count * 1000 / ${FILMED});
  requestAnimationFrame(next);
})`;

export async function measureOverlays() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-overlays-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  const client = openClient(folder);
  try {
    // Courseware runs below whatever is measured.
    await openLesson(client);
    const { id: room } = await client.page('/student/room/class');
    const lesson = new Lesson(client, room, `${service.origin}/packages/${EMPTY}`);
    const openings = { overlay: [] as number[], empty: [] as number[] };
    // The first ones pay for what all others share.
    await lesson.timeOfHelp();
    for (let round = 0; round < OPENINGS; round++) {
      // The next one is made ready meanwhile.
      await delay(BETWEEN);
      openings.overlay.push(await lesson.timeOfHelp());
      openings.empty.push(await lesson.timeOfEmptyView());
    }
    return {
      shown: median(openings.overlay),
      shownEmpty: median(openings.empty),
      ...(await lesson.frames()),
      code: firstCode(),
      memory: await lesson.growth(),
    };
  } finally {
    await client.quit();
    await service.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

class Lesson {
  constructor(
    private readonly client: DrivenClient,
    private readonly room: number,
    private readonly emptyPage: string,
  ) {}

  /** From the student's click, at which the room page calls, to the first picture. */
  async timeOfHelp(): Promise<number> {
    return this.timeOf(`document.querySelector('.help').click()`, OVERLAY);
  }

  timeOfEmptyView(): Promise<number> {
    return this.timeOf(this.openEmpty(), EMPTY);
  }

  private openEmpty(): string {
    const view = { name: EMPTY, url: this.emptyPage, bounding: BOUNDS, type: 'UIBV' };
    return `void EV2Client.bvManager.createBrowserView(${JSON.stringify(view)})`;
  }

  private async timeOf(call: string, page: string): Promise<number> {
    const asked = await this.client.run(
      this.room,
      `{ const asked = performance.timeOrigin + performance.now(); ${call}; asked; }`,
    );
    const { id } = await this.shown(page);
    const painted = await this.client.until<number>(id, FIRST_PAINT);
    await this.clear();
    return painted - (asked as number);
  }

  /** The same moments of a page that shows nothing say what this computer can do just now. */
  async frames() {
    await this.client.run(this.room, this.openEmpty());
    const empty = Math.min(
      LIMITS.frames,
      (await this.client.run((await this.shown(EMPTY)).id, FRAMES)) as number,
    );
    await this.clear();
    const { open, record } = overlaySignals.答对了;
    const films: number[] = [];
    for (let film = 0; film < FILMS; film++) {
      (await teacher(this.client)).send({ sig_no: SIGNAL.overlay, data: { open, record } });
      films.push(await this.film());
    }
    const animated = median(films);
    await this.client.run(this.room, `document.querySelector('.help').click()`);
    const { id } = await this.shown(OVERLAY);
    const onWeak = JSON.stringify({ ...record, isLowDevice: true });
    await this.client.run(id, `UIInject('', 'EnhancedFeedback', ${onWeak})`);
    return { empty, animated, animatedOnWeak: await this.film() };
  }

  private async film(): Promise<number> {
    const { id } = await this.shown(OVERLAY);
    await this.client.until(id, `document.querySelector('.up') !== null`);
    const frames = (await this.client.run(id, FRAMES)) as number;
    await this.clear();
    return frames;
  }

  /** More memory of all the client's processes after many overlays. */
  async growth(): Promise<number> {
    const open = async (count: number) => {
      for (let opened = 0; opened < count; opened++) await this.timeOfHelp();
      // Until the next overlay's page is there, which shares their process.
      await delay(5000);
      const looks: number[] = [];
      for (let look = 0; look < LOOKS; look++) {
        await this.client.scene('collectGarbage');
        await delay(2500);
        looks.push(memoryOf(this.client.process.pid!));
      }
      return Math.min(...looks);
    };
    const before = await open(SETTLED);
    return (await open(IN_A_ROW)) - before;
  }

  private async seen(address: string) {
    const views = (await this.client.windows()).flatMap(window => window.views);
    // One that is out of sight waits for the next overlay.
    return views.find(({ url, isVisible }) => isVisible && url.includes(address));
  }

  private shown(address: string) {
    return waitFor(address, 15_000, async () => {
      const view = await this.seen(address);
      return view?.isLoading ? undefined : view;
    });
  }

  private async clear(): Promise<void> {
    const { client } = this;
    await client.run(
      this.room,
      `EV2Client.invokeEmitOn.emit('closeAllUiBv'); void EV2Client.bvManager.destroyBrowserView({ name: '${EMPTY}' })`,
    );
    await waitFor(
      'the free lesson',
      15_000,
      async () => !(await this.seen(OVERLAY)) && !(await this.seen(EMPTY)),
    );
  }
}

/** What the overlays' page loads before it shows anything. */
function firstCode(): number {
  const folder = join(APP_ROOT, PLACES['overlays/live']!);
  const page = readFileSync(join(folder, 'common-ui.html'), 'utf8');
  const files = [...page.matchAll(/(?:src|href)="([^"]+)"/g)].map(([, path]) =>
    readFileSync(join(folder, path!)),
  );
  return files.reduce((sum, file) => sum + gzipSync(file).length, 0) / 1000;
}
