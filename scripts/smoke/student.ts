/** All steps of the smoke test, in their order. A step throws if what its name says did not happen. */
import { strict as assert } from 'node:assert';
import { spawn } from 'node:child_process';
import { lstatSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { waitFor } from '../../driver/client';
import { setHomePageHeld } from '../../service/peers/home';
import { settings } from '../../service/peers/settings';
import { APP_ROOT } from '../build';
import { aiClassSteps } from './ai-class';
import { analyticsSteps } from './analytics';
import { badHostSteps } from './bad-hosts';
import { bridgeSteps } from './bridge';
import { classroomSteps } from './classrooms';
import {
  type Context,
  FILLS_WINDOW_CODE,
  HOME_PAGE,
  listStoredFiles,
  type Step,
  waitForRequest,
} from './context';
import { devtoolsSteps } from './devtools';
import { homeSteps } from './home';
import { installedSteps } from './installed';
import { lessonSteps } from './lesson';
import { monitoringSteps } from './monitoring';
import { networkSteps } from './network';
import { offlineSteps } from './offline';
import { olderLessonSteps } from './older-lessons';
import { olderWidgetSteps } from './older-widgets';
import { overlaySteps } from './overlays';
import { practiceSteps } from './practice';
import { updateSteps } from './updates';
import { windowSteps } from './windows';

const TEL = '13800138006';

/** The student uses a new client, and starts it again. Afterwards the student is signed in, on the home page. */
const startSteps: Step[] = [
  ['the launch window opens', openOlderLaunchWindow],
  ['the home page replaces the launch window', openHomePage],
  ['the client has announced the stages of its start in order', checkAnnouncements],
  ['the student signs in, and the client fetches the switches', signIn],
  ['the student quits by the close button of the home page', quit],
  ['the next start uses the newer window manager', startWithNewerWindows],
  ['the home window opens while the home page is still loading', showUnfinishedHomeWindow],
  ['the student is still signed in', checkStillSignedIn],
  ...networkSteps,
];

const atHomeSteps: Step[] = [
  ['the student looks at practice and downloads', lookAround],
  ...practiceSteps,
  ['a second start passes its link to the running client', startSecondClient],
  ['the home window is maximised and restored', maximise],
  ...homeSteps,
  ...offlineSteps,
  ...olderLessonSteps,
];

const inClassSteps: Step[] = [
  ...classroomSteps,
  ...olderWidgetSteps,
  ...lessonSteps,
  ...aiClassSteps,
  ...overlaySteps,
  ...windowSteps,
  ...bridgeSteps,
  ...analyticsSteps,
];

/** Checks what the client has stored and reported during the steps before. */
const endSteps: Step[] = [
  ['the student signs out', signOut],
  ['another student signs in, and gets a changed switch', signInWithChangedSwitch],
  ['the student quits again', quit],
  ['the logs are on disk, without a session', checkLogs],
  ['no other user of the computer can read what was stored', checkPrivacy],
  ...monitoringSteps,
];

/** These start clients of their own. */
const otherClientSteps: Step[] = [...installedSteps, ...badHostSteps, ...updateSteps, ...devtoolsSteps];

export const steps: Step[] = [
  ...startSteps,
  ...atHomeSteps,
  ...inClassSteps,
  ...endSteps,
  ...otherClientSteps,
];

/**
 * The same steps in parts that need nothing of each other, so that they can run side by side. `npm test` runs those that
 * `scripts/test.ts` lists.
 */
export const parts: Readonly<Record<string, Step[]>> = {
  home: [...startSteps, ...atHomeSteps, ...endSteps],
  class: [...startSteps, ...inClassSteps, ...endSteps],
  clients: otherClientSteps,
};

/** The home page is held back, so that the launch window stays. */
async function openOlderLaunchWindow(context: Context) {
  setHomePageHeld(true);
  const remark = await photographLaunchWindow(context, '/qellaunch/', 'launch');
  setHomePageHeld(false);
  return remark;
}

/** The home page is held back, so that the next step can check that its window doesn't wait for it for ever. */
async function startWithNewerWindows(context: Context) {
  setHomePageHeld(true);
  context.restart();
  return photographLaunchWindow(context, '/pages/launch/', 'newer-launch');
}

async function showUnfinishedHomeWindow({ client, photograph }: Context) {
  const isOpen = async () =>
    (await client.listWindows()).some(({ isVisible, isLoading }) => isVisible && isLoading);
  await waitFor('the home window', 10_000, isOpen);
  await photograph('unfinished-home');
  setHomePageHeld(false);
}

/** The launch window stays for some seconds only, and a busy computer may need these to draw it. */
async function photographLaunchWindow({ client, photograph }: Context, address: string, name: string) {
  const { id } = await waitFor('the launch window', 15_000, async () =>
    (await client.listWindows()).find(({ url }) => url.includes(address)),
  );
  const isDrawnCode = `getComputedStyle(document.querySelector('img')).opacity === '1'`;
  // Ends when another window is shown: the launch window has gone then, and waiting for it would miss the next steps.
  await waitFor('the drawn launch window', 4000, async () => {
    const isOver = (await client.listWindows()).some(window => window.isVisible && window.id !== id);
    return isOver || client.run(id, isDrawnCode).catch(() => false);
  }).catch(() => {});
  const pictures = await photograph(name);
  if (!pictures.some(file => file.endsWith(`-${id}.png`))) return 'gone before its picture was taken';
}

async function checkStillSignedIn({ client, photograph }: Context) {
  const { id } = await client.findPage(HOME_PAGE);
  await client.until(id, `document.body.innerText.includes('今天也一起出发吧')`);
  await client.until(id, FILLS_WINDOW_CODE);
  await client.waitForAnnouncement('LOGIN');
  await photograph('newer-home');
}

async function openHomePage({ client, photograph }: Context) {
  const { uptimeMs } = await client.waitForAnnouncement('APP_INDEXED_LAUNCHED');
  const page = await client.findPage(HOME_PAGE);
  await client.until(page.id, `document.querySelector('[name=tel]') !== null`);
  await client.until(
    page.id,
    `performance.getEntriesByType('resource').some(({ name }) => name.endsWith('.jpg'))`,
  );
  await client.until(page.id, FILLS_WINDOW_CODE);
  // The launch window stays until the home page is drawn.
  await waitFor('the home window alone', 5000, async () => {
    const visibleWindows = (await client.listWindows()).filter(({ isVisible }) => isVisible);
    return visibleWindows.length === 1 && visibleWindows[0]!.id === page.id;
  });
  await photograph('home');
  return `first load ${uptimeMs} ms after the process began`;
}

async function checkAnnouncements({ client }: Context) {
  const names = client.announcements.map(({ name }) => name);
  const expectedNames = ['START_UP', 'APP_READY', 'APP_INDEXED_LAUNCHED'];
  assert.deepEqual(
    names.filter(name => expectedNames.includes(name)),
    expectedNames,
  );
  return client.announcements.map(({ name, uptimeMs }) => `${name} ${uptimeMs}`).join(', ');
}

async function signIn({ client, service, photograph }: Context) {
  const { id } = await client.findPage(HOME_PAGE);
  await client.type(id, '[name=tel]', TEL);
  await client.type(id, '[name=code]', '2468');
  await client.click(id, 'form .button');
  await client.waitForAnnouncement('LOGIN');
  await client.until(id, `document.body.innerText.includes('今天也一起出发吧')`);
  const uid = `2${TEL}`;
  await waitForRequest(service, '/oskalui/switch/match', ({ body }) => body.includes(uid));
  await client.until(id, `DacetClient.localData.get('OSKAL_CONFIG').PC_BW_MANAGER === 1`);
  await photograph('signed-in');
}

async function lookAround({ client, photograph }: Context) {
  const { id } = await client.findPage(HOME_PAGE);
  await client.click(id, 'nav .section:nth-of-type(2)');
  await client.until(id, `document.querySelectorAll('main li').length === 3`);
  await photograph('practice');
  await client.click(id, 'nav .section:nth-of-type(3)');
  await client.until(id, `document.querySelectorAll('main li').length === 2`);
  await photograph('downloads');
  await client.click(id, 'nav .section:nth-of-type(1)');
}

async function startSecondClient({ client, env, photograph }: Context) {
  const secondClient = spawn(process.execPath, [join(APP_ROOT, 'main.js'), 'velmora://open?from=link'], {
    env,
  });
  const exitCode = await new Promise(resolve => secondClient.once('exit', resolve));
  assert.equal(exitCode, 0);
  const page = await client.findPage('from=link');
  await client.until(page.id, `document.body.innerText.includes('今天也一起出发吧')`);
  await photograph('link');
}

async function maximise({ client }: Context) {
  const { id } = await client.findPage(HOME_PAGE);
  const readWidth = () => client.run(id, 'innerWidth') as Promise<number>;
  const previousWidth = await readWidth();
  await client.click(id, '[aria-label=最大化]');
  await client.until(
    id,
    `document.querySelector('[aria-label=恢复]') !== null && innerWidth > ${previousWidth}`,
  );
  await client.click(id, '[aria-label=恢复]');
  await client.until(id, `innerWidth === ${previousWidth}`);
}

async function signOut({ client }: Context) {
  const { id } = await client.findPage(HOME_PAGE);
  await client.click(id, '.sign-out');
  await client.click(id, '[role=dialog] .leave');
  await client.waitForAnnouncement('LOGOUT');
  await client.until(id, `document.querySelector('[name=tel]') !== null`);
}

/** Signs in another student, because the client fetches the switches only once for each student until it ends. */
async function signInWithChangedSwitch({ client, service }: Context) {
  settings.switches.rtcUseDOH1 = 1;
  const { id } = await client.findPage(HOME_PAGE);
  await client.type(id, '[name=tel]', '13800138007');
  await client.type(id, '[name=code]', '2468');
  const previousRequestCount = service.requests.length;
  await client.click(id, 'form .button');
  await waitForRequest(
    service,
    '/oskalui/switch/match',
    request => service.requests.indexOf(request) >= previousRequestCount,
  );
  await client.until(id, `DacetClient.localData.get('OSKAL_CONFIG').rtcUseDOH1 === 1`);
}

async function quit({ client }: Context) {
  const { id } = await client.findPage(HOME_PAGE);
  // The page may be gone before the click is answered.
  await client.click(id, '[aria-label=关闭]').catch(() => {});
  await waitFor('the end of the client', 15_000, async () => client.process.exitCode !== null);
  assert.equal(await client.whenEnded, 0);
}

async function checkLogs(context: Context) {
  const logPaths = (await listStoredFiles(context)).filter(path => path.endsWith('.log'));
  const logPath = logPaths.find(path => path.endsWith('simple.log'));
  assert(logPath, 'there is a simple.log');
  // Support gets the logs, and with a session could act for the student.
  for (const path of logPaths)
    assert(!/session-\d/.test(await readFile(path, 'utf8')), `no session in ${path}`);
  const lines = (await readFile(logPath, 'utf8')).trim().split('\n');
  assert.match(lines[0]!, /^\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\] \[[A-Z]+\]\[\w+\]\[\w+\] - /);
  return `${lines.length} lines, the last: ${lines.at(-1)!.slice(0, 80)}`;
}

/** What concerns the student lies in the store, in logs and in the browser's profile. */
async function checkPrivacy({ homeFolder }: Context) {
  // Windows itself keeps other users out of a user's folders.
  if (process.platform === 'win32') return 'by the system';
  // Files of a cleared cache may still be vanishing, which makes the listing fail.
  const paths = await waitFor('files at rest', 10_000, () =>
    readdir(homeFolder, { recursive: true }).catch(() => undefined),
  );
  const exposedPaths = paths.filter(path => {
    const stats = lstatSync(join(homeFolder, path), { throwIfNoEntry: false });
    return stats?.isFile() && (stats.mode & 0o077) !== 0;
  });
  assert.deepEqual(exposedPaths, []);
  return `${paths.length} files and folders`;
}
