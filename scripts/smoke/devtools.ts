/** The developers' windows, as a developer opens and uses them. The steps share a client of their own. */
import { strict as assert } from 'node:assert';
import { readFile, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { DrivenClient, type WindowSummary, waitFor } from '../../driver/client';
import { CLASSROOM, type Context, HOME_PAGE, type Step } from './context';
import { createRecordingDesktop, type Desktop } from './recording-desktop';

const steps: Step[] = [
  ['a shortcut opens the debug window for the window in front', openDebugWindow],
  ['the debug window takes out a view, and puts it back', moveViews],
  ['the debug window records the memory of every process', recordPerformance],
  ['a developer calls a method of the host object by hand', callByHand],
  ['the pages for testing the host object work', useTestPages],
  ['a tester changes the environment of the client', switchEnvironment],
  ['a tester enters a test room, which the debug window shows', enterTestRoom],
  ["in a family's client debug and test windows are locked", lookAtFamilyClient],
];

/** On Linux only: elsewhere `createRecordingDesktop` can't replace the system's opener, which would start an editor. */
export const devtoolsSteps = process.platform === 'linux' ? steps : [];

const DEBUG_PAGE = '/pages/debug/';
const SWITCH_PAGE = '/pages/switchConfig/';

let client: DrivenClient;
let desktop: Desktop;
let configPath: string;

const hasTextCode = (text: string) => `document.body.innerText.includes(${JSON.stringify(text)})`;
const buttonCode = (text: string) =>
  `[...document.querySelectorAll('button')].find(({ innerText }) => innerText === '${text}')`;
const BUTTON_COUNT_CODE = `document.querySelectorAll('button').length`;
const createOpeningScript = (name: string) =>
  `void DacetClient.BeforeClassBvManager.loadURLByCommonBV('vedozeroz://dist-render/render/pages/${name}/index.html')`;
const clickButton = (pageId: number, text: string) => client.run(pageId, `${buttonCode(text)}.click()`);
const findWindow = async (address: string): Promise<WindowSummary | undefined> =>
  (await client.listWindows()).find(({ url }) => url.includes(address));

/** On a display, a window misses clicks while it is still coming up, and gets no keys while another is in front of it. */
async function clickUntil(condition: string, pageId: number, selector: string) {
  await waitFor(condition, 5000, async () => {
    await client.click(pageId, selector);
    return client.run(pageId, condition);
  });
}

async function typeFirst(pageId: number, selector: string, text: string) {
  await clickUntil(`document.activeElement.matches('${selector}')`, pageId, selector);
  await client.type(pageId, selector, text);
}

async function pressShortcut(pageId: number, selector: string, letter: string) {
  await clickUntil('document.hasFocus()', pageId, selector);
  await client.press(pageId, letter, 'control', 'shift');
}

async function startClient(context: Context, name: string, envType: string) {
  const folder = join(context.homeFolder, name);
  desktop = await createRecordingDesktop(folder);
  configPath = join(folder, 'runtime.json');
  const baseConfig = JSON.parse(await readFile(context.env.VELMORA_RUNTIME_CONFIG!, 'utf8'));
  await writeFile(configPath, JSON.stringify({ ...baseConfig, envType }));
  const folderVariables = { XDG_CONFIG_HOME: folder, PATH: folder + delimiter + process.env.PATH };
  client = new DrivenClient({
    env: { ...context.env, ...folderVariables, VELMORA_RUNTIME_CONFIG: configPath },
  });
  const home = await client.findPage(HOME_PAGE);
  await client.type(home.id, '[name=tel]', '13800138009');
  await client.type(home.id, '[name=code]', '2468');
  await client.click(home.id, 'form .button');
  await client.waitForAnnouncement('LOGIN');
  return home.id;
}

async function openDebugWindow(context: Context) {
  const homePageId = await startClient(context, 'developer', 'Test');
  await pressShortcut(homePageId, 'nav .section', 'Z');
  const { id } = await client.findPage(DEBUG_PAGE);
  await client.until(id, hasTextCode(`当前激活BW ID: ${homePageId} PID: `));
  await client.until(id, hasTextCode(`URL: ${context.service.origin}${HOME_PAGE}`));
  await context.photograph('debug-window', client);
}

async function moveViews({ photograph }: Context) {
  const homePageId = (await client.findPage(HOME_PAGE)).id;
  const { id } = await client.findPage(DEBUG_PAGE);
  await client.run(homePageId, createOpeningScript('bvmTest'));
  const view = await client.findPage('/bvmTest/');
  await client.run(view.id, 'globalThis.mark = 1');
  await client.until(id, hasTextCode('/bvmTest/index.html'));
  const isShown = async () => (await findWindow(HOME_PAGE))!.views.some(({ id }) => id === view.id);
  assert(await isShown());
  await photograph('debug-views', client);
  await clickButton(id, '移除');
  await waitFor('the window without the view', 5000, async () => !(await isShown()));
  await client.until(id, hasTextCode('Removed BrowserView List: 1'));
  await clickButton(id, '恢复');
  await waitFor('the view in its window', 5000, isShown);
  assert.equal(await client.run(view.id, 'mark'), 1, 'the same page');
}

async function recordPerformance() {
  const { id } = await client.findPage(DEBUG_PAGE);
  await clickButton(id, '开始收集性能日志');
  await delay(4500);
  await clickButton(id, '停止收集性能日志');
  const logPath = await waitFor('the opened log', 5000, async () =>
    (await desktop.listOpenedTargets()).find(path => path.endsWith('performance_analysis.log')),
  );
  const lines = (await readFile(logPath, 'utf8'))
    .trim()
    .split('\n')
    .map(line => JSON.parse(line));
  assert.deepEqual(
    lines.map(({ type }) => type),
    ['DATA', 'DATA', 'CONFIG'],
  );
  assert(
    lines[1].metrics.some(
      ({ type, memory }: { type: string; memory: { workingSetSize: number } }) =>
        type && memory.workingSetSize > 1000,
    ),
  );
  return `${lines[1].metrics.length} processes`;
}

async function callByHand({ photograph }: Context) {
  await clickButton((await client.findPage(DEBUG_PAGE)).id, '打开action调试界面');
  const { id } = await client.findPage('/actionDebug/');
  await typeFirst(id, '[name=name]', 'IsSupportEyepro');
  await client.press(id, 'Tab');
  await client.click(id, 'button.main');
  await client.until(id, `document.querySelector('[name=result]').value.includes('"IsSupport":true')`);
  await photograph('action-test', client);
  await client.close(id);
}

async function useTestPages({ photograph }: Context) {
  const homePageId = (await client.findPage(HOME_PAGE)).id;
  const untilHomeAlone = () =>
    waitFor('the home page alone', 5000, async () => (await findWindow(HOME_PAGE))!.views.length === 0);
  const view = await client.findPage('/bvmTest/');
  await client.until(view.id, hasTextCode('BVName'));
  await clickButton(view.id, '关闭自己CloseBV');
  await untilHomeAlone();
  await client.run(homePageId, createOpeningScript('dacetClientAction'));
  const { id } = await client.findPage('/dacetClientAction/');
  await client.run(
    id,
    `globalThis.said = []; const { log } = console; console.log = (...values) => { said.push(JSON.stringify(values)); log(...values); }`,
  );
  await client.until(id, hasTextCode('获取文件缓存路径'));
  // The methods of these two buttons have other names in isolated pages.
  await clickButton(id, '获取文件缓存路径');
  await clickButton(id, 'getPcPathConfig');
  await client.until(
    id,
    `['RetGetAppDataTemDirectory', 'APP_DATA_PATH'].every(word => said.some(text => text.includes(word)))`,
  );
  await photograph('host-calls', client);
  await client.run(homePageId, 'void DacetClient.BeforeClassBvManager.closeTopBV()');
  // A key that is pressed while a view closes is lost.
  await untilHomeAlone();
}

async function switchEnvironment({ photograph }: Context) {
  const homePageId = (await client.findPage(HOME_PAGE)).id;
  const previousConfig = JSON.parse(await readFile(configPath, 'utf8'));
  await pressShortcut(homePageId, 'nav .section', 'K');
  const { id } = await client.findPage(SWITCH_PAGE);
  await client.until(id, `document.querySelector('[name=appHost]').value === '${previousConfig.appHost}'`);
  await typeFirst(id, '[name=streamDomain]', 'media.example');
  await client.click(id, '[name=xunjian]');
  await client.click(id, 'button.main');
  await client.until(id, hasTextCode('环境配置同步成功'));
  await photograph('environment-switch', client);
  const { streamDomain, xunjian, feLogCounter, endpoints } = JSON.parse(await readFile(configPath, 'utf8'));
  assert.deepEqual([streamDomain, xunjian, feLogCounter], ['media.example', 1, 0]);
  assert.deepEqual(endpoints, previousConfig.endpoints);
}

async function enterTestRoom({ photograph }: Context) {
  const { id } = await client.findPage(SWITCH_PAGE);
  await client.type(id, '.mix-room [placeholder=courseId]', '310');
  await client.type(id, '.mix-room [placeholder=lessonId]', '8106');
  await client.press(id, 'Enter');
  const room = await client.findPage(CLASSROOM, 30_000);
  await client.until(room.id, hasTextCode('林老师'));
  await client.close((await client.findPage(DEBUG_PAGE)).id);
  await waitFor('the end of the debug window', 5000, async () => !(await findWindow(DEBUG_PAGE)));
  await pressShortcut(room.id, 'body', 'Z');
  const debug = await client.findPage(DEBUG_PAGE);
  await client.until(debug.id, hasTextCode('name：room'));
  await photograph('debug-in-class', client);
  await client.run(room.id, 'void EV2Client.invokeMethod.exitClassRoom()');
  await client.waitForAnnouncement('CLASS_EXIT');
  const home = await client.findPage(HOME_PAGE);
  await client.click(home.id, 'nav .section');
  await client.until(debug.id, hasTextCode(`当前激活BW ID: ${home.id} `));
  await client.quit();
}

async function lookAtFamilyClient(context: Context) {
  const homePageId = await startClient(context, 'family', 'Release');
  for (const name of ['dacetClientAction', 'actionDebug']) {
    await client.run(homePageId, createOpeningScript(name));
    const { id } = await client.findPage(`/${name}/`);
    await client.until(id, `document.querySelector('[type=password]') !== null`);
    assert.equal(await client.run(id, BUTTON_COUNT_CODE), 0);
  }
  await client.press(homePageId, 'K', 'control', 'shift');
  await client.press(homePageId, 'Z', 'control', 'shift');
  const { id } = await client.findPage(DEBUG_PAGE);
  await typeFirst(id, '[type=password]', 'guess');
  assert.equal(await client.run(id, BUTTON_COUNT_CODE), 0);
  await context.photograph('debug-locked', client);
  assert.equal(await findWindow(SWITCH_PAGE), undefined);
  await waitFor('the end of the debug window', 15_000, async () => !(await findWindow(DEBUG_PAGE)));
  await client.quit();
}
