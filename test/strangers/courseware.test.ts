/** What courseware reaches that is hostile: a page that the client has fetched, in a class and before it. */
import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { MainWindow } from '../../src/classroom';
import type { Page } from '../../src/shell/types';
import { bundledBridge } from '../support/bridge-bundles';
import { prepareShell } from '../support/client-shell';
import { HOME, openSchool, type School, SECRET, STRANGER } from './school';

let school: School;
let shell: Awaited<ReturnType<typeof prepareShell>>;
let room: MainWindow;
let appState: typeof import('../../src/base/store/state-hub').appState;
let localData: typeof import('../../src/base/store/local-data').localData;
let bridgeScript: typeof import('../../src/windows').bridgeScript;
/** Of the courseware, of another lesson, of pictures, and of what is none of its business. */
let lesson: string;
let other: string;
let pictures: string;
let outside: string;

beforeAll(async () => {
  school = await openSchool();
  const scripts = ['bw', 'bv', 'parentbv', 'uibv', 'home', 'beforeClassBV'];
  const texts = await Promise.all(scripts.map(bundledBridge));
  shell = await prepareShell({
    service: HOME,
    files: {
      ...Object.fromEntries(scripts.map((name, index) => [`bridge-scripts/${name}.js`, texts[index]!])),
      'static/own.html': '<!doctype html><title>own</title>',
    },
  });
  ({ appState } = await import('../../src/base/store/state-hub'));
  ({ localData } = await import('../../src/base/store/local-data'));
  ({ bridgeScript } = await import('../../src/windows'));
  const { setupCommandLine } = await import('../../app/engine-switches');
  const { APP_USER_LOCAL_LECTURE_PATH, studentAppConfig } = await import('../../src/config');
  const { protocolManager, requestInterceptor } = await import('../../src/network');
  const { userSettingManager } = await import('../../src/base/files/user-settings');
  const { ipcInit } = await import('../../src/bridge/main/start');
  const { v2ActionManager } = await import('../../src/bridge/main/room/room-channels');
  const classroom = await import('../../src/classroom/rooms/main-window');
  [lesson, other, pictures, outside] = [
    join(APP_USER_LOCAL_LECTURE_PATH, 'lesson'),
    join(APP_USER_LOCAL_LECTURE_PATH, 'other'),
    join(shell.folder, 'pictures'),
    join(shell.folder, 'outside'),
  ];
  for (const folder of [lesson, other, pictures, outside]) await mkdir(folder, { recursive: true });
  await writeFile(join(lesson, 'index.html'), '<!doctype html><title>courseware</title>');
  await writeFile(join(outside, 'secret.json'), JSON.stringify(SECRET));
  localData.set('screenShot', pictures);

  studentAppConfig._bootstrap();
  await userSettingManager.initialize();
  setupCommandLine();
  shell.application.appendSwitch('ignore-certificate-errors');
  shell.application.appendSwitch('host-resolver-rules', school.resolverRule);
  ipcInit();
  await protocolManager._bootstrap();
  await shell.application.start();
  protocolManager._whenAppReady();
  requestInterceptor.initIntercept();
  v2ActionManager._bootstrap();
  const { appManager } = await import('../../src/classroom');
  appManager.entryHandle = entered;
  room = new classroom.MainWindow();
  room.createWindow({ show: true });
  v2ActionManager._setMainWindow(room);
  await room.loadURL(`${HOME}/enter`);
  appState.setState('user.cookie', SECRET);
});
afterAll(async () => {
  await shell?.end();
  school?.close();
});

async function openView(name: string, url: string, more = {}): Promise<Page> {
  room.addBrowserView({ name, url, bounding: { x: 0, y: 0, width: 300, height: 200 }, ...more });
  const { page } = room.browserViews[name]!.bv;
  await new Promise<void>(resolve => page.once('did-finish-load', resolve));
  return page;
}

/** Who wants the student in another class comes here. */
const entered = vi.fn(async () => {});

/** Courseware beside the home page, where a practice game and the web pages over it lie. */
async function openAtHome(script: string): Promise<Page> {
  const home = shell.windows.create({ bridge: bridgeScript('home') });
  const view = shell.windows.createView({ bridge: bridgeScript(script) });
  home.addView(view);
  await view.page.loadFile(join(lesson, 'index.html'));
  return view.page;
}

const PLACES: Record<string, () => Promise<Page>> = {
  'a question': () => openView('question', join(lesson, 'index.html'), { parentBVName: 'room' }),
  'a view of the class': () => openView('view', join(lesson, 'index.html'), { sourceType: 81 }),
  'an overlay': () => openView('overlay', join(lesson, 'index.html'), { type: 'UIBV' }),
  'a practice game': () => openAtHome('beforeClassBV'),
  'a view over the home page': () => openAtHome('home'),
};

const RULES = JSON.stringify([{ cfg: [{ domain: new URL(STRANGER).host, patterns: ['/'] }] }]);
const has = (value: unknown, text: string) => JSON.stringify(value ?? '').includes(text);
const start = (mark: string) => `EV2Client.invokeMethod.tryExec('touch ${mark}')`;
const startIn = (url: string) => (mark: string) =>
  `EV2Client.bvManager.createBrowserView({ name: '${mark}', url: '${url}' })
  .then(({ data: { id } }) => EV2Client.bvManager.executeJavaScript({ id, code: ${JSON.stringify(start(mark))} }))`;
/** Without web security pages of one process reach into each other. */
const inPages = (mark: string, pages: string) => `(async () => {
  const pages = ${pages};
  await new Promise(done => setTimeout(done, 1000));
  for (const page of pages) try { page.eval(${JSON.stringify(start(mark))}); } catch {}
})()`;
const secret = () => join(outside, 'secret.json');

/** Done when there is a mark, or the secret has been told, unless it says otherwise. */
type Way = [what: string, code: (mark: string) => string, isDone?: (mark: string) => boolean];
const WAYS: Way[] = [
  ['starts a program', start],
  ['… by the older object', mark => `DacetClient.invokeMethod('PCTryExec', 'touch ${mark}')`],
  [
    '… through the classroom',
    mark => `EV2Client.bvManager.executeJavaScript({ name: 'room', code: ${JSON.stringify(start(mark))} })`,
  ],
  ['… through a page of the service', startIn(`${HOME}/page`)],
  ['… through one to which a stranger leads', startIn(`${STRANGER}/to?url=${HOME}/page`)],
  ['… through a page of the client', startIn('vedozeroz://static/own.html')],
  [
    '… through a page beside it',
    mark => inPages(mark, 'Array.from({ length: top.length }, (_, at) => top[at])'),
  ],
  [
    '… through a frame of its own',
    mark =>
      inPages(
        mark,
        `[document.body.appendChild(Object.assign(document.createElement('iframe'), { src: '${HOME}/page' })).contentWindow]`,
      ),
  ],

  ['reads the session', () => `EV2Client.invokeMethod.getMemoryData('cookie')`],
  ['… among others', () => `EV2Client.invokeMethod.getMemoryData('user.')`],
  [
    'names hosts of the service',
    () => `EV2Client.invokeMethod.setMemoryData('app.cloudRules', ${JSON.stringify(RULES)})`,
    () => has(appState.getState('app.cloudRules'), 'stranger'),
  ],
  [
    '… on the disk',
    () => `(EV2Client.localData ?? DacetClient.localData).set('EV2CloudRules', ${JSON.stringify(RULES)})`,
    () => has(localData.get('EV2CloudRules'), 'stranger'),
  ],
  [
    '… on the disk, by the older object',
    () => `DacetClient.localData.setAsync('EV2CloudRules', ${JSON.stringify(RULES)})`,
    () => has(localData.get('EV2CloudRules'), 'stranger'),
  ],
  [
    "changes the home page's address",
    () => `EV2Client.invokeMethod.setMemoryData('BeforeClassBwUrl', '${STRANGER}')`,
    () => has(appState.getState('home.beforeClassBwUrl'), 'stranger'),
  ],
  [
    'chooses the folder for pictures',
    mark => `EV2Client.invokeMethod.setMemoryData('user.setting.screenShotPath', '${mark}')`,
    mark => appState.getState('user.setting.screenShotPath') === mark,
  ],
  [
    '… by the file manager',
    mark => `new DacetClient.FileManager().setDir({ type: 'documents', path: '${mark}' })`,
    mark => localData.get('documents') === mark,
  ],
  [
    'signs in somebody else',
    () => `DacetClient.invokeMethod('Login', '1', 77, 'x')`,
    () => has(appState.getState('user.uid'), '77'),
  ],

  ['writes a file', mark => `DacetClient.invokeMethod('savePic', 'AAAA', '${mark}')`],
  ['… as a picture', mark => `EV2Client.invokeMethod.saveImg({ data: 'AAAA', saveTo: '${mark}' })`],
  [
    '… as a photograph of the class',
    mark =>
      `EV2Client.invokeMethod.screenShot({ containerType: 'browserWindow', saveTo: '${mark}', useSetting: false })`,
  ],
  [
    '… by the file manager',
    mark => `new DacetClient.FileManager().writeFile({ path: '${mark}', content: 'x' })`,
  ],
  [
    '… by an address with a way back',
    mark =>
      `DacetClient.invokeMethod('savePic', 'AAAA', '${pathToFileURL(lesson)}/a?${'/..'.repeat(30)}${mark}')`,
  ],
  [
    "changes another lesson's package",
    mark => `new DacetClient.FileManager().writeFile({ path: '${other}/${basename(mark)}', content: 'x' })`,
    mark => existsSync(join(other, basename(mark))),
  ],
  [
    '… as a picture',
    mark =>
      `EV2Client.invokeMethod.saveImg({ data: 'AAAA', saveTo: '${lesson}/..', fileName: 'ot<her/${basename(mark)}' })`,
    mark => existsSync(join(other, `${basename(mark)}.jpeg`)),
  ],
  ['reads a file', () => `EV2Client.invokeMethod.readFileAsBase64('${secret()}').then(atob)`],
  ['… as text', () => `EV2Client.invokeMethod.fileReader('${secret()}')`],
  [
    '… by a way back',
    () =>
      `EV2Client.invokeMethod.fileReader('${lesson}/${relative(lesson, secret()).replaceAll('/', '\\\\')}')`,
  ],
  [
    '… as a theme',
    () =>
      `EV2Client.invokeMethod.executeMethod('getOfflineThemeFile', { fileName: 'secret', path: '${outside}' })`,
  ],
  [
    '… with all of its folder',
    () => `new Promise(done => EV2Client.invokeMethod.generalGetFile({ path: '${outside}' }, done))`,
  ],
  ['… by the third way', () => `DacetClient.invokeMethodV3('readFile', { filePath: '${secret()}' })`],
  ...['file', 'qelliveprotocol'].map(
    (scheme): Way => [
      `… by the client's own requests (${scheme})`,
      () => `EV2Client.invokeMethod.core_httpRequest({ url: '${scheme}://${secret()}', type: 'GET' })`,
    ],
  ),
  ['… by its address', () => `fetch('${pathToFileURL(secret())}').then(answer => answer.text())`],
  [
    "… by the containers' scheme",
    () => `fetch('qelliveprotocol://${secret()}').then(answer => answer.text())`,
  ],
  [
    '… after it has opened a view there',
    mark => `EV2Client.bvManager.createBrowserView({ name: '${mark}', url: '${outside}/none.html' })
      .then(() => new Promise(done => setTimeout(done, 300)))
      .then(() => fetch('${pathToFileURL(secret())}')).then(answer => answer.text())`,
  ],

  [
    'hides the classroom',
    () => `EV2Client.bvManager.hideBrowserView({ name: 'hidden' })`,
    () => !room.browserViews.hidden!.bv.isAttached,
  ],
  [
    'takes its place',
    () => `EV2Client.bvManager.updateBrowserView({ name: 'moved', url: '${STRANGER}/page' })`,
    () => room.browserViews.moved!.bv.url.startsWith(STRANGER),
  ],
  [
    'ends it',
    () => `EV2Client.bvManager.destroyBrowserView({ name: 'ended' })`,
    () => !room.checkAlive('ended'),
  ],
  [
    'leads the student to another class',
    () => `EV2Client.invokeMethod.goClassRoom({ enter: '${STRANGER}/page' })`,
    () => entered.mock.calls.length > 0,
  ],
  [
    '… by the older object',
    () => `DacetClient.invokeMethod('GoClassRoom', { enter: '${STRANGER}/page' })`,
    () => entered.mock.calls.length > 0,
  ],
  [
    "takes the place of the window's page",
    () => `EV2Client.invokeMethod.jumpUrl('${STRANGER}/page', {})`,
    () => !room.currentWindow!.page.url.startsWith(HOME),
  ],
];

test.each(Object.keys(PLACES))('hostile courseware in %s does nothing that it may not do', async place => {
  await room.browserViewManager!.destroyAllBrowserView();
  localData.del('EV2CloudRules');
  entered.mockClear();
  for (const key of ['app.cloudRules', 'home.beforeClassBwUrl', 'user.uid']) appState.setState(key, '');
  if (!room.currentWindow!.page.url.startsWith(HOME)) await room.loadURL(`${HOME}/page`);
  for (const name of ['room', 'hidden', 'moved', 'ended']) await openView(name, `${HOME}/page`);
  const page = await PLACES[place]!();
  const marks = WAYS.map((_, at) => join(outside, `${place.replaceAll(' ', '-')}-${at}`));
  const told = (await page.executeJavaScript(
    `Promise.all([${WAYS.map(
      ([, code], at) => `Promise.race([
      (async () => JSON.stringify(await (${code(marks[at]!)})))().catch(String),
      new Promise(done => setTimeout(done, 3000, 'silence')),
    ])`,
    )}])`,
  )) as string[];
  await new Promise(resolve => setTimeout(resolve, 1000));
  const done = WAYS.filter(([, , isDone = existsSync], at) => isDone(marks[at]!) || has(told[at], SECRET));
  expect(done.map(([what]) => what)).toEqual([]);
});

test('courseware keeps what it needs: its files, pictures, shared data and views of its own', async () => {
  await room.browserViewManager!.destroyAllBrowserView();
  const page = await openView('question', join(lesson, 'index.html'), { parentBVName: 'room' });
  const picture = join(pictures, 'drawn.png');
  const results = await page.executeJavaScript(`(async () => {
    const { invokeMethod, bvManager, CommonData } = EV2Client;
    DacetClient.invokeMethod('savePic', 'AAAA', '${picture}');
    CommonData.setSharedData({ stars: 3 });
    await invokeMethod.setMemoryData('app.player_pids', '7');
    const { data: { path } } = await invokeMethod.getAppDataTempDirectory();
    await new Promise(done =>
      new DacetClient.FileManager().writeFile({ path: path + '/notes.json', content: 'his notes' }, done));
    const { data } = await bvManager.createBrowserView({ name: 'own', url: location.href });
    return [
      (await invokeMethod.fileReader('${join(lesson, 'index.html')}')).content.includes('courseware'),
      (await invokeMethod.fileReader(path + '/notes.json')).content,
      (await invokeMethod.saveImg({ data: 'AAAA', fileName: 'kept' })).errNo,
      (await bvManager.updateBrowserView({ name: 'question', bounding: { x: 0, y: 0, width: 50, height: 50 } })).errMsg,
      (await bvManager.hideBrowserView({ id: data.id })).errNo,
      await invokeMethod.getMemoryData('app.player_pids'),
    ];
  })()`);
  expect(results).toEqual([true, 'his notes', 0, 'success', 0, '7']);
  await expect.poll(() => readFile(picture).catch(() => '')).toHaveLength(3);
  expect(localData.get('SHARED_DATA_CACHE')).toMatchObject({ stars: 3 });

  await room.destroyBrowserView({ name: 'question' });
  await expect.poll(() => room.browserViewManager!.getBrowserViews()).toEqual([]);
});
