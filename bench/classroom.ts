/** How long a student waits for the classroom, from the click to the first script of the room's page. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { DrivenClient } from '../driver/client';
import { startStandIn } from '../scripts/stand-in';
import { settings } from '../service/peers/settings';
import { updates } from '../service/peers/updates';
import { openClient } from './client';
import { median } from './measuring';

/**
 * The service's two answers don't count: its rules, and then all the rest. A client's first entry takes longer: it fills
 * caches, and asks for the lesson's switches, too.
 */
export const LIMITS_MS = { first: 300, later: 250 };

/** Each has a first entry. */
const CLIENT_COUNT = 3;
/** Of the last client. */
const LATER_ENTRY_COUNT = 7;
/** For the work that the client does after a sign-in. */
const SIGN_IN_WORK_MS = 3000;
/** The client holds back a request that comes within five seconds of the last one. */
const BETWEEN_ENTRIES_MS = 5200;
/** How long a distant service takes for each answer. If the client waited for a third one after these, it would show. */
const SERVICE_DELAY_MS = 300;

const LESSON_BUTTON_CODE = `document.querySelector('li.open .button:not(:disabled)')`;
const CLICK_SCRIPT = `${LESSON_BUTTON_CODE}.click(); performance.timeOrigin + performance.now()`;
/** The time at which the page's document is parsed. Its scripts run next, as soon as they are downloaded. */
const SCRIPTS_START_TIME_CODE = `performance.timeOrigin +
  performance.getEntriesByType('navigation')[0].domInteractive`;

/** The median times of several entries into a classroom, in milliseconds. */
export async function measureEntries(): Promise<typeof LIMITS_MS> {
  const firstTimesMs: number[] = [];
  const laterTimesMs: number[] = [];
  settings.pace.delay = SERVICE_DELAY_MS;
  updates.checkFault = { delay: SERVICE_DELAY_MS, body: { errNo: 0, data: { match: 0 } } };
  while (firstTimesMs.length < CLIENT_COUNT) {
    await withStudent(async measureEntry => {
      firstTimesMs.push(await measureEntry());
      while (firstTimesMs.length === CLIENT_COUNT && laterTimesMs.length < LATER_ENTRY_COUNT)
        laterTimesMs.push(await measureEntry());
    });
  }
  return {
    first: median(firstTimesMs) - 2 * SERVICE_DELAY_MS,
    later: median(laterTimesMs) - 2 * SERVICE_DELAY_MS,
  };
}

/** Signs a student in to a new client, and passes `measure` a function that enters a class and takes the time. */
async function withStudent(measure: (measureEntry: () => Promise<number>) => Promise<void>): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-classroom-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  const client = openClient(folder);
  try {
    const { id } = await client.findPage('/student/home');
    await client.type(id, '[name=tel]', '13800138006');
    await client.type(id, '[name=code]', '2468');
    await client.click(id, 'form .button');
    await delay(SIGN_IN_WORK_MS);
    await measure(() => measureClickToRoom(client, id));
  } finally {
    await client.quit();
    await service.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

async function measureClickToRoom(client: DrivenClient, homePageId: number): Promise<number> {
  await client.until(homePageId, `${LESSON_BUTTON_CODE} !== null`);
  const clickTime = (await client.run(homePageId, CLICK_SCRIPT)) as number;
  const roomPage = await client.findPage('/student/mix-room-live/enter');
  const scriptsStartTime = (await client.run(roomPage.id, SCRIPTS_START_TIME_CODE)) as number;
  // The home page hears only of students who leave by the room's page. Until then its button is disabled.
  await client.run(roomPage.id, 'void EV2Client.invokeMethod.exitClassRoom()');
  await delay(BETWEEN_ENTRIES_MS);
  return scriptsStartTime - clickTime;
}
