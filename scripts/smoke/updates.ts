/** An update by installer: offered, skipped, failing in every way, installed. Each step starts a client of its own. */
import { strict as assert } from 'node:assert';
import { readFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { DrivenClient, waitFor } from '../../driver/client';
import { updates } from '../../service/peers/updates';
import type { Service } from '../../service/server';
import { CLASSROOM, type Context, HOME_PAGE, type Step } from './context';
import { createRecordingDesktop, type Desktop } from './recording-desktop';

const steps: Step[] = [
  ['a forced update is installed, in the older windows', upgradeWithOlderWindows],
  ['an update that fails in each way says so, and can be skipped', failEachWay],
  ['skipping an update on the way to class leads into class', skipOnTheWayToClass],
  ['the older pages offer and install an update themselves', upgradeByPage],
  ['a forced update is installed, in the newer windows', upgradeWithNewerWindows],
];

/** On Linux only: elsewhere the system's own opener would start the file that the stand-in offers as an installer. */
export const updateSteps = process.platform === 'linux' ? steps : [];

const OLDER_UPDATE_PAGE = '/static/update/';
const UPDATE_PAGE = '/pages/update/';
const REPORT_PATH = '/oskalui/switch/reported';
const TEL = '13800138008';

/** Starts a client for one step. All steps share its folder, and so the student who signs in at the first step. */
async function withClient(
  context: Context,
  useClient: (client: DrivenClient, desktop: Desktop) => Promise<unknown>,
) {
  const folder = join(context.homeFolder, 'upgrades');
  const desktop = await createRecordingDesktop(folder);
  const PATH = folder + delimiter + process.env.PATH;
  const client = new DrivenClient({
    env: { ...context.env, XDG_CONFIG_HOME: folder, APPDATA: folder, PATH },
  });
  try {
    return await useClient(client, desktop);
  } finally {
    Object.assign(updates, { offer: undefined, fileFaults: {} });
    await client.quit();
  }
}

async function signIn(client: DrivenClient) {
  const { id } = await client.findPage(HOME_PAGE);
  await client.type(id, '[name=tel]', TEL);
  await client.type(id, '[name=code]', '2468');
  await client.click(id, 'form .button');
}

const hasFooterTextCode = (text: string) => `document.querySelector('footer').innerText.includes('${text}')`;

const isHomeVisible = async (client: DrivenClient) =>
  (await client.listWindows()).some(({ url, isVisible }) => isVisible && url.includes(HOME_PAGE));

async function untilHomeAlone(client: DrivenClient) {
  await waitFor('the home page alone', 10_000, async () => {
    const visibleWindows = (await client.listWindows()).filter(({ isVisible }) => isVisible);
    return visibleWindows.length === 1 && visibleWindows[0]!.url.includes(HOME_PAGE);
  });
}

const findReports = (service: Service) => service.requests.filter(({ path }) => path === REPORT_PATH);

async function failEachWay(context: Context) {
  const previousReportCount = findReports(context.service).length;
  updates.offer = { forceUpdate: 0 };
  await withClient(context, async (client, desktop) => {
    const { id } = await client.findPage(UPDATE_PAGE);
    await client.until(id, hasFooterTextCode('跳过更新'));
    await waitFor('the offer alone', 5000, async () => !(await isHomeVisible(client)));
    await context.photograph('update-offered', client);

    updates.fileFaults = { speed: 2_000_000, cutAfter: 2_500_000 };
    await client.click(id, '.button');
    await client.until(id, `parseFloat(document.querySelector('.bar')?.style.width) > 20`);
    await context.photograph('update-coming', client);
    // The client asks for the rest, and is refused.
    updates.fileFaults = { status: 404 };
    await client.until(id, hasFooterTextCode('下载失败'));
    await context.photograph('update-failed', client);
    await client.click(id, '.button');
    await client.until(id, hasFooterTextCode('下载失败'));

    await desktop.setDeclining(true);
    updates.fileFaults = {};
    await client.click(id, '.button');
    await client.until(id, hasFooterTextCode('安装程序没有打开'));
    await context.photograph('installer-declined', client);
    await client.click(id, 'a');
    await waitFor('the installer in the browser', 5000, async () =>
      (await desktop.listOpenedTargets()).some(target => target.startsWith('http')),
    );
    assert.equal(findReports(context.service).length, previousReportCount, 'it is no upgrade');
    await client.click(id, '.skip');
    await untilHomeAlone(client);
  });
}

async function skipOnTheWayToClass(context: Context) {
  await withClient(context, async client => {
    const { id } = await client.findPage(HOME_PAGE);
    await client.waitForAnnouncement('LOGIN');
    updates.offer = { forceUpdate: 0 };
    await client.until(id, `document.querySelector('li.open .button:not(:disabled)') !== null`);
    await client.run(id, `document.querySelector('li.open[data-kind=live] .button').click()`);
    const offerPage = await client.findPage(UPDATE_PAGE);
    await waitFor('the offer alone', 5000, async () => !(await isHomeVisible(client)));
    await client.until(offerPage.id, hasFooterTextCode('跳过更新'));
    await context.photograph('update-before-class', client);
    await client.click(offerPage.id, '.skip');
    const roomPage = await client.findPage(CLASSROOM);
    await client.until(roomPage.id, `document.body.innerText.includes('林老师')`);
    assert(!(await client.listWindows()).some(({ url }) => url.includes(UPDATE_PAGE)));
  });
}

const HAS_CROSS_CODE = `document.querySelector('.update-version .close') !== null`;

async function upgradeByPage(context: Context) {
  await withClient(context, async (client, desktop) => {
    const { id } = await client.findPage(HOME_PAGE);
    await client.click(id, 'nav .section:nth-of-type(4)');
    const hasTextCode = (text: string) => `document.body.innerText.includes('${text}')`;
    await client.click(id, '.check-update');
    await client.until(id, hasTextCode('播放器已是最新版'));
    updates.offer = { forceUpdate: 1 };
    updates.fileFaults = { status: 404 };
    await client.click(id, '.check-update');
    await client.until(id, hasTextCode('1、课堂画面更清晰了'));
    await context.photograph('older-prompt', client);
    await client.click(id, '.update-version .button');
    assert(!(await client.run(id, HAS_CROSS_CODE)), 'a forced update has no cross');
    await client.until(id, hasTextCode('更新失败, 请重试下载'), 60_000);
    assert(await client.run(id, HAS_CROSS_CODE), 'a student whose update fails can go on');
    updates.fileFaults = {};
    await client.click(id, '.update-version .button');
    await waitFor('the end of the client', 20_000, async () => client.process.exitCode !== null);
    const [installerPath] = await desktop.listOpenedTargets();
    assert(updates.installer.equals(await readFile(installerPath!)), 'the installer is whole');
  });
}

async function upgradeWithOlderWindows(context: Context) {
  updates.offer = { forceUpdate: 1 };
  return withClient(context, async (client, desktop) => {
    await signIn(client);
    return upgrade(context, client, desktop, OLDER_UPDATE_PAGE);
  });
}

async function upgradeWithNewerWindows(context: Context) {
  // A new version: the previous one was offered so often that the client would now open the student's browser.
  updates.offer = { forceUpdate: 1, vc: 301 };
  return withClient(context, (client, desktop) => upgrade(context, client, desktop, UPDATE_PAGE));
}

async function upgrade(
  { service, photograph }: Context,
  client: DrivenClient,
  desktop: Desktop,
  pageAddress: string,
) {
  const previousReportCount = findReports(service).length;
  const { id } = await client.findPage(pageAddress);
  await client.until(id, `${hasFooterTextCode('立即升级')} && !${hasFooterTextCode('跳过更新')}`);
  await photograph('update-forced', client);
  await client.click(id, '.button');
  await waitFor('the end of the client', 20_000, async () => client.process.exitCode !== null);
  const [installerPath] = await desktop.listOpenedTargets();
  assert(updates.installer.equals(await readFile(installerPath!)), 'the installer is whole');
  assert.deepEqual(
    findReports(service)
      .slice(previousReportCount)
      .map(({ body }) => body.includes('id=42')),
    [true],
  );
}
