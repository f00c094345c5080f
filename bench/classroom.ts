/** How long a student waits for the classroom, from the click to the first script of the room's page. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { DrivenClient } from '../driver/client';
import { startStandIn } from '../scripts/stand-in';
import { settings } from '../service/peers/settings';
import { openClient } from './client';

/** Milliseconds, not counting the time that the service takes to answer. */
export const LIMIT = 250;

const ENTRIES = 7;
/** Milliseconds between two entries: the client holds back a request that comes within five seconds of the last one. */
const BETWEEN_ENTRIES = 5200;
/** How long a distant service takes to answer. The lesson's rules are asked for at each entry, its switches once. */
const SERVICE_MS = 300;

const OPEN_LESSON = `document.querySelector('li.open .button:not(:disabled)')`;
const CLICK = `${OPEN_LESSON}.click(); performance.timeOrigin + performance.now()`;
/** The time at which the page's document is parsed. Its scripts run next, as soon as they are downloaded. */
const SCRIPTS_BEGIN = `performance.timeOrigin +
  performance.getEntriesByType('navigation')[0].domInteractive`;

/** The median time of several entries into a classroom, in milliseconds. */
export async function measureEntry(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-classroom-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  const client = openClient(folder);
  try {
    const { id } = await client.page('/student/home');
    await client.type(id, '[name=tel]', '13800138006');
    await client.type(id, '[name=code]', '2468');
    await client.click(id, 'form .button');
    settings.pace.delay = SERVICE_MS;
    const times: number[] = [];
    for (let count = 0; count <= ENTRIES; count++) times.push(await enter(client, id));
    // The first entry doesn't count, because it fills caches and sends more requests.
    return times.slice(1).sort((a, b) => a - b)[(ENTRIES - 1) / 2]! - SERVICE_MS;
  } finally {
    settings.pace.delay = 0;
    await client.quit();
    await service.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

async function enter(client: DrivenClient, home: number): Promise<number> {
  await client.until(home, `${OPEN_LESSON} !== null`);
  const clicked = (await client.run(home, CLICK)) as number;
  const room = await client.page('/student/mix-room-live/enter');
  const begun = (await client.run(room.id, SCRIPTS_BEGIN)) as number;
  // The home page hears only of students who leave by the room's page. Until then its button is disabled.
  await client.run(room.id, 'void EV2Client.invokeMethod.exitClassRoom()');
  await delay(BETWEEN_ENTRIES);
  return begun - clicked;
}
