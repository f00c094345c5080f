/** The home page's host fails in every way that it can: the student sees why, and can go on when it is mended. */
import { strict as assert } from 'node:assert';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DrivenClient, waitFor } from '../../driver/client';
import { PATIENCE } from '../../driver/patience';
import { type BadHostName, badHosts, mendHost } from '../../service/bad-hosts';
import { type Context, HOME_PAGE, type Step } from './context';

export const badHostSteps: Step[] = [["the home page's host fails in each way, and recovers", failEachWay]];

/**
 * How many clients run at once. Most of the time they only wait. But with more of them a slow or busy computer answers
 * so late that a client gives the home page up, or takes itself for offline.
 */
const CONCURRENCY = PATIENCE > 1 ? 2 : 4;

async function failEachWay(context: Context) {
  const names = Object.keys(badHosts) as BadHostName[];
  const startSeconds: number[] = [];
  for (let firstIndex = 0; firstIndex < names.length; firstIndex += CONCURRENCY) {
    startSeconds.push(
      ...(await Promise.all(
        names.slice(firstIndex, firstIndex + CONCURRENCY).map(name => measureStart(context, name)),
      )),
    );
  }
  return names.map((name, index) => `${name}: ${startSeconds[index]} s`).join(', ');
}

const ERROR_PAGE = '/programError/';
/** With these faults the page can be used, although a part of it never comes. */
const USABLE = new Set<BadHostName>(['endless-picture']);
/** With these faults the host answers, so the client can't tell when it is mended: the student has to try again. */
const NEEDS_RETRY = new Set<BadHostName>(['cut-off', 'without-script']);

/** Returns how many seconds the client needed to show the home page. */
async function measureStart({ service, env, photograph }: Context, name: BadHostName): Promise<number> {
  const appHost = await service.openHost(name);
  const folder = await mkdtemp(join(tmpdir(), 'velmora-bad-host-'));
  const configPath = join(folder, 'runtime.json');
  const settings = JSON.parse(await readFile(env.VELMORA_RUNTIME_CONFIG!, 'utf8'));
  await writeFile(configPath, JSON.stringify({ ...settings, appHost }));
  const client = new DrivenClient({
    env: { ...env, XDG_CONFIG_HOME: folder, APPDATA: folder, VELMORA_RUNTIME_CONFIG: configPath },
  });
  try {
    if (!USABLE.has(name)) await recoverFromErrorPage(client, name, () => photograph(`host-${name}`, client));
    const { uptimeMs } = await client.waitForAnnouncement('APP_INDEXED_LAUNCHED', 60_000);
    const { id } = await waitFor('the home page', 15_000, () => findHomePage(client));
    await client.until(id, `document.querySelector('[name=tel]') !== null`);
    await photograph(`host-${name}-mended`, client);
    return Math.round(uptimeMs / 1000);
  } finally {
    await client.quit();
    await service.closeHost(name);
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** The home page if it is visible, even if it never stops loading. */
const findHomePage = async (client: DrivenClient) =>
  (await client.listWindows()).find(({ url, isVisible }) => isVisible && url.includes(HOME_PAGE));

async function recoverFromErrorPage(
  client: DrivenClient,
  name: BadHostName,
  photograph: () => Promise<unknown>,
) {
  const { id } = await client.findPage(ERROR_PAGE, 60_000);
  await client.until(id, `document.activeElement.textContent.includes('重新连接')`);
  const labels = await client.run(
    id,
    `[...document.querySelectorAll('button')].map(button => button.ariaLabel ?? button.innerText)`,
  );
  assert.deepEqual(labels, ['最小化', '关闭', '重新连接', '退出']);
  assert(
    !client.announcements.some(announcement => announcement.name === 'APP_INDEXED_LAUNCHED') ||
      NEEDS_RETRY.has(name),
  );
  await photograph();
  mendHost(name);
  if (NEEDS_RETRY.has(name)) await client.click(id, 'main .button');
}
