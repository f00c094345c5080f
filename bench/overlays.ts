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
import { findClassRoom, openLesson } from './lesson';
import { median } from './measuring';

/** `shownMs`: from the click until the overlay is shown. `frameRate`, `frameRateOnWeak`: frames a second. */
export const LIMITS = { shownMs: 200, frameRate: 60, frameRateOnWeak: 30 };

const OPENING_COUNT = 11;
const BETWEEN_OPENINGS_MS = 2500;
const ANIMATION_COUNT = 3;
const COUNTING_MS = 2500;
const OVERLAY_PAGE = '/common-ui.html';
const EMPTY_VIEW = 'empty';
const BOUNDS = { x: 0, y: 0, width: 1920, height: 1080 };

const FIRST_PAINT_TIME_CODE = `performance.getEntriesByName('first-paint').map(({ startTime }) => performance.timeOrigin + startTime)[0]`;
/** Counts the frames that a page draws per second. */
const FRAME_RATE_SCRIPT = `new Promise(done => {
  let count = 0;
  const startTime = performance.now();
  const next = () => performance.now() - startTime < ${COUNTING_MS} ? (count++, requestAnimationFrame(next)) : done(count * 1000 / ${COUNTING_MS});
  requestAnimationFrame(next);
})`;

export async function measureOverlays() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-overlays-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  const client = openClient(folder);
  try {
    // Courseware runs below the overlays while they are measured.
    await openLesson(client);
    const { id: roomPageId } = await client.findPage('/student/mix-room-live/room');
    const lesson = new Lesson(client, roomPageId, `${service.origin}/packages/${EMPTY_VIEW}`);
    const openingTimes = { overlay: [] as number[], empty: [] as number[] };
    // The first overlay doesn't count, because it loads what all others share.
    await lesson.measureHelpOverlay();
    for (let round = 0; round < OPENING_COUNT; round++) {
      // Meanwhile the client makes the view for the next overlay ready.
      await delay(BETWEEN_OPENINGS_MS);
      openingTimes.overlay.push(await lesson.measureHelpOverlay());
      openingTimes.empty.push(await lesson.measureEmptyView());
    }
    return {
      shownMs: median(openingTimes.overlay),
      shownEmptyMs: median(openingTimes.empty),
      ...(await lesson.measureFrameRates()),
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
    private readonly roomPageId: number,
    private readonly emptyPageAddress: string,
  ) {}

  /** Milliseconds from the student's click on the help button until the overlay is first painted. */
  async measureHelpOverlay(): Promise<number> {
    return this.measureOpening(`document.querySelector('.help').click()`, OVERLAY_PAGE);
  }

  measureEmptyView(): Promise<number> {
    return this.measureOpening(this.createEmptyViewScript(), EMPTY_VIEW);
  }

  private createEmptyViewScript(): string {
    const viewOptions = { name: EMPTY_VIEW, url: this.emptyPageAddress, bounding: BOUNDS, type: 'UIBV' };
    return `void EV2Client.bvManager.createBrowserView(${JSON.stringify(viewOptions)})`;
  }

  private async measureOpening(openingScript: string, addressPart: string): Promise<number> {
    const startTime = await this.client.run(
      this.roomPageId,
      `{ const startTime = performance.timeOrigin + performance.now(); ${openingScript}; startTime; }`,
    );
    const { id } = await this.waitForView(addressPart);
    const paintTime = await this.client.until<number>(id, FIRST_PAINT_TIME_CODE);
    await this.closeOverlays();
    return paintTime - (startTime as number);
  }

  /** Frames a second, first of an empty page: that shows what this computer can do just now. */
  async measureFrameRates() {
    await this.client.run(this.roomPageId, this.createEmptyViewScript());
    const emptyRate = Math.min(
      LIMITS.frameRate,
      (await this.client.run((await this.waitForView(EMPTY_VIEW)).id, FRAME_RATE_SCRIPT)) as number,
    );
    await this.closeOverlays();
    const { open, record } = overlaySignals.答对了;
    const frameRates: number[] = [];
    for (let count = 0; count < ANIMATION_COUNT; count++) {
      (await findClassRoom(this.client)).send({ sig_no: SIGNAL.overlay, data: { open, record } });
      frameRates.push(await this.measureFrameRate());
    }
    const animatedRate = median(frameRates);
    await this.client.run(this.roomPageId, `document.querySelector('.help').click()`);
    const { id } = await this.waitForView(OVERLAY_PAGE);
    const weakRecordJson = JSON.stringify({ ...record, isLowDevice: true });
    await this.client.run(id, `UIInject('', 'EnhancedFeedback', ${weakRecordJson})`);
    return { emptyRate, animatedRate, animatedOnWeakRate: await this.measureFrameRate() };
  }

  private async measureFrameRate(): Promise<number> {
    const { id } = await this.waitForView(OVERLAY_PAGE);
    await this.client.until(id, `document.querySelector('.up') !== null`);
    const frameRate = (await this.client.run(id, FRAME_RATE_SCRIPT)) as number;
    await this.closeOverlays();
    return frameRate;
  }

  private async findVisibleView(addressPart: string) {
    const views = (await this.client.listWindows()).flatMap(window => window.views);
    // A hidden view is one that is kept ready for the next overlay.
    return views.find(({ url, isVisible }) => isVisible && url.includes(addressPart));
  }

  private waitForView(addressPart: string) {
    return waitFor(addressPart, 15_000, async () => {
      const view = await this.findVisibleView(addressPart);
      return view?.isLoading ? undefined : view;
    });
  }

  private async closeOverlays(): Promise<void> {
    const { client } = this;
    await client.run(
      this.roomPageId,
      `EV2Client.invokeEmitOn.emit('closeAllUiBv'); void EV2Client.bvManager.destroyBrowserView({ name: '${EMPTY_VIEW}' })`,
    );
    await waitFor(
      'the free lesson',
      15_000,
      async () => !(await this.findVisibleView(OVERLAY_PAGE)) && !(await this.findVisibleView(EMPTY_VIEW)),
    );
  }
}
