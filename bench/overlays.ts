/** How soon an overlay is shown over a lesson, and whether its animation is smooth. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type DrivenClient, waitFor } from '../driver/client';
import { startStandIn } from '../scripts/stand-in';
import { SIGNAL } from '../service/class/lessons';
import { overlaySignals } from '../service/class/overlay-signals';
import { openClient } from './client';
import { classRoomOf, openLesson } from './lesson';
import { median } from './measuring';

/** `shownMs`: from the click until the overlay is shown. `frames`, `framesOnWeak`: frames a second. */
export const LIMITS = { shownMs: 200, frames: 60, framesOnWeak: 30 };

const OPENINGS = 11;
const BETWEEN_OPENINGS_MS = 2500;
const FILMS = 3;
const FILM_MS = 2500;
const OVERLAY = '/common-ui.html';
const EMPTY = 'empty';
const BOUNDS = { x: 0, y: 0, width: 1920, height: 1080 };

const FIRST_PAINT = `performance.getEntriesByName('first-paint').map(({ startTime }) => performance.timeOrigin + startTime)[0]`;
/** Counts the frames that a page draws per second. */
const FRAMES = `new Promise(done => {
  let count = 0;
  const begin = performance.now();
  const next = () => performance.now() - begin < ${FILM_MS} ? (count++, requestAnimationFrame(next)) : done(count * 1000 / ${FILM_MS});
  requestAnimationFrame(next);
})`;

export async function measureOverlays() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-overlays-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  const client = openClient(folder);
  try {
    // Courseware runs below the overlays while they are measured.
    await openLesson(client);
    const { id: room } = await client.page('/student/mix-room-live/room');
    const lesson = new Lesson(client, room, `${service.origin}/packages/${EMPTY}`);
    const openings = { overlay: [] as number[], empty: [] as number[] };
    // The first overlay doesn't count, because it loads what all others share.
    await lesson.timeOfHelp();
    for (let round = 0; round < OPENINGS; round++) {
      // Meanwhile the client makes the view for the next overlay ready.
      await delay(BETWEEN_OPENINGS_MS);
      openings.overlay.push(await lesson.timeOfHelp());
      openings.empty.push(await lesson.timeOfEmptyView());
    }
    return {
      shown: median(openings.overlay),
      shownEmpty: median(openings.empty),
      ...(await lesson.frames()),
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

  /** Milliseconds from the student's click on the help button until the overlay is first painted. */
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
    const start = await this.client.run(
      this.room,
      `{ const start = performance.timeOrigin + performance.now(); ${call}; start; }`,
    );
    const { id } = await this.whenShown(page);
    const painted = await this.client.until<number>(id, FIRST_PAINT);
    await this.closeOverlays();
    return painted - (start as number);
  }

  /** Frames a second, first of an empty page: that shows what this computer can do just now. */
  async frames() {
    await this.client.run(this.room, this.openEmpty());
    const empty = Math.min(
      LIMITS.frames,
      (await this.client.run((await this.whenShown(EMPTY)).id, FRAMES)) as number,
    );
    await this.closeOverlays();
    const { open, record } = overlaySignals.答对了;
    const films: number[] = [];
    for (let film = 0; film < FILMS; film++) {
      (await classRoomOf(this.client)).send({ sig_no: SIGNAL.overlay, data: { open, record } });
      films.push(await this.film());
    }
    const animated = median(films);
    await this.client.run(this.room, `document.querySelector('.help').click()`);
    const { id } = await this.whenShown(OVERLAY);
    const onWeak = JSON.stringify({ ...record, isLowDevice: true });
    await this.client.run(id, `UIInject('', 'EnhancedFeedback', ${onWeak})`);
    return { empty, animated, animatedOnWeak: await this.film() };
  }

  private async film(): Promise<number> {
    const { id } = await this.whenShown(OVERLAY);
    await this.client.until(id, `document.querySelector('.up') !== null`);
    const frames = (await this.client.run(id, FRAMES)) as number;
    await this.closeOverlays();
    return frames;
  }

  private async visibleView(address: string) {
    const views = (await this.client.windows()).flatMap(window => window.views);
    // A hidden view is one that is kept ready for the next overlay.
    return views.find(({ url, isVisible }) => isVisible && url.includes(address));
  }

  private whenShown(address: string) {
    return waitFor(address, 15_000, async () => {
      const view = await this.visibleView(address);
      return view?.isLoading ? undefined : view;
    });
  }

  private async closeOverlays(): Promise<void> {
    const { client } = this;
    await client.run(
      this.room,
      `EV2Client.invokeEmitOn.emit('closeAllUiBv'); void EV2Client.bvManager.destroyBrowserView({ name: '${EMPTY}' })`,
    );
    await waitFor(
      'the free lesson',
      15_000,
      async () => !(await this.visibleView(OVERLAY)) && !(await this.visibleView(EMPTY)),
    );
  }
}
