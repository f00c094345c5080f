/** The student downloads lessons. Begins and ends with the student signed in on the home page. */
import { strict as assert } from 'node:assert';
import { join } from 'node:path';
import { waitFor } from '../../driver/client';
import { setHomePageHeld } from '../../service/peers/home';
import { setFaults } from '../../service/peers/package-files';
import { type Context, HOME_PAGE, listStoredFiles, OFFLINE_HOME, type Step } from './context';
import { offlineRoomSteps } from './offline-room';

export const offlineSteps: Step[] = [
  ['the packages of a lesson are downloaded in advance', fetchAhead],
  ['a past lesson is downloaded, paused and taken up again', downloadLesson],
  ['the download of a lesson fails, and a retry completes it', recoverLesson],
  ['the downloaded lessons are there when the page is opened again', findLessons],
  ['in a train the client starts offline, and lists the lessons', startWithoutNetwork],
  ...offlineRoomSteps,
  ['the student deletes a lesson on the offline home page', deleteLesson],
  ['the network is back, and so is the home page', comeHome],
  ['the offline home page completes a half-downloaded lesson', takeUpLesson],
];

const cardSelector = (index: number) => `main li:nth-of-type(${index})`;
const hasStateCode = (index: number, state: string) =>
  `document.querySelector('${cardSelector(index)}')?.dataset.state === '${state}'`;
const SLOW_DOWNLOAD = { speed: 30_000 };

/** Packages that are fetched ahead stay packed until they are needed. */
async function fetchAhead(context: Context) {
  const { client } = context;
  const { id } = await client.findPage(HOME_PAGE);
  await client.run(
    id,
    `fetch('/student/api/downloaded-lessons').then(answer => answer.json()).then(({ data: [{ extInfo }] }) => {
      const lesson = { id: 5, lecture: [extInfo.uiConfigData, extInfo.themeConfigData] };
      DacetClient.invokeMethod('startPreDownload', [lesson], report => (globalThis.fetchedAhead = report));
    })`,
  );
  assert.deepEqual(await client.until(id, 'globalThis.fetchedAhead'), { id: 5, status: 0 });
  const files = await listStoredFiles(context);
  assert.equal(files.filter(path => /download.(9|11).\w+\.zip$/.test(path)).length, 2);
}

async function downloadLesson({ client, photograph }: Context) {
  const { id } = await client.findPage(HOME_PAGE);
  await client.click(id, 'nav .section:nth-of-type(3)');
  await client.until(id, `document.querySelectorAll('main li').length === 2`);
  setFaults({ '*': SLOW_DOWNLOAD });
  await client.click(id, `${cardSelector(1)} .button`);
  await client.until(id, `document.querySelector('${cardSelector(1)} progress')?.value > 0`);
  await photograph('lesson-coming');
  await client.click(id, `${cardSelector(1)} [aria-label^=暂停]`);
  await client.until(id, hasStateCode(1, 'paused'));
  await photograph('lesson-paused');
  setFaults({});
  await client.click(id, `${cardSelector(1)} .button`);
  await client.until(id, hasStateCode(1, 'there'));
}

async function recoverLesson({ client, photograph }: Context) {
  const { id } = await client.findPage(HOME_PAGE);
  setFaults({ 'seg-3.ts': { status: 404 } });
  await client.click(id, `${cardSelector(2)} .button`);
  await client.until(id, hasStateCode(2, 'failed'), 90_000);
  await photograph('lesson-failed');
  setFaults({});
  await client.click(id, `${cardSelector(2)} .button`);
  await client.until(id, hasStateCode(2, 'there'));
  await photograph('lessons-there');
}

async function findLessons(context: Context) {
  const { client } = context;
  const { id } = await client.findPage(HOME_PAGE);
  await client.run(id, 'location.reload()');
  await client.until(id, `document.querySelector('nav .section:nth-of-type(3)') !== null`);
  await client.click(id, 'nav .section:nth-of-type(3)');
  await client.until(id, `${hasStateCode(1, 'there')} && ${hasStateCode(2, 'there')}`);
  await client.click(id, 'nav .section:nth-of-type(1)');
  const files = (await listStoredFiles(context)).filter(path => path.includes('offlineFiles'));
  assert.equal(files.filter(path => /seg-\d\.ts$/.test(path)).length, 14, 'both films are whole');
  assert.deepEqual(
    files.filter(path => path.endsWith('.part')),
    [],
    'nothing half-written is left',
  );
  return join('offlineFiles', 'video');
}

const COURSE_SELECTOR = 'main section';

async function startWithoutNetwork(context: Context) {
  const { service, photograph } = context;
  service.setReachable(false);
  await context.client.quit();
  context.restart();
  const { client } = context;
  const { id } = await client.findPage(OFFLINE_HOME);
  await client.until(id, `document.querySelector('.user-info')?.textContent.includes('子涵')`);
  const askForNetworkScript = `new Promise(tell => {
    GLOBAL_BUS.once('check_is_online', tell);
    HybridSdkCommon.jsBridgeInfo && GLOBAL_BUS.emit('checkOnline');
  })`;
  assert.equal(
    await client.run(id, askForNetworkScript),
    false,
    'code of the service can ask for the network',
  );
  await photograph('train');
  await client.click(id, '.cached');
  await client.click(id, '[role=tab]:nth-of-type(2)');
  await client.until(id, `document.querySelectorAll('${COURSE_SELECTOR}').length === 2`);
  await photograph('train-lessons');
}

async function deleteLesson({ client }: Context) {
  const { id } = await client.findPage(OFFLINE_HOME);
  const countElements = (selector: string) =>
    client.run(id, `document.querySelectorAll('${selector}').length`);
  // The question disappears when the mouse leaves the lesson. In a window that comes back, the display's own pointer
  // can cause that.
  await waitFor('a list without the lesson', 15_000, async () => {
    if ((await countElements(COURSE_SELECTOR)) === 1) return true;
    await client.click(id, (await countElements('.delete-item')) ? '.delete-item' : '.delete');
    return false;
  });
  // Opens the list anew, so that it comes from the client and not from the page.
  await client.click(id, '[role=tab]:nth-of-type(1)');
  await client.click(id, '[role=tab]:nth-of-type(2)');
  await client.until(id, `document.querySelectorAll('${COURSE_SELECTOR}').length === 1`);
}

async function comeHome({ client, service }: Context) {
  service.setReachable(true);
  const { id } = await client.findPage(HOME_PAGE);
  await client.until(id, `document.body.innerText.includes('今天也一起出发吧')`);
  await client.waitForAnnouncement('LOGIN');
}

/** The host of the home page doesn't answer. The films come from another host, so their download can be resumed. */
async function takeUpLesson({ client, photograph }: Context) {
  const { id } = await client.findPage(HOME_PAGE);
  await client.click(id, 'nav .section:nth-of-type(3)');
  setFaults({ '*': SLOW_DOWNLOAD });
  await client.click(id, `${cardSelector(1)} .button`);
  await client.until(id, `document.querySelector('${cardSelector(1)} progress')?.value > 0`);
  await client.click(id, `${cardSelector(1)} [aria-label^=暂停]`);
  await client.until(id, hasStateCode(1, 'paused'));
  setHomePageHeld(true);
  await client.run(id, `dispatchEvent(new Event('offline'))`);
  await client.findPage(OFFLINE_HOME);
  await client.click(id, '.cached');
  await client.click(id, '.start');
  await client.until(id, `document.querySelector('main li')?.innerText.includes('K/s')`);
  await photograph('lesson-taken-up');
  await client.click(id, '.pause');
  await client.click(id, '.start');
  setFaults({});
  await client.until(id, `document.querySelector('main [data-state]') === null`, 30_000);
  await client.click(id, '[role=tab]:nth-of-type(2)');
  await client.until(id, `document.querySelectorAll('${COURSE_SELECTOR}').length === 2`);
  setHomePageHeld(false);
  await client.findPage(HOME_PAGE);
  await client.until(id, `document.body.innerText.includes('今天也一起出发吧')`);
}
