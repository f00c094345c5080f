/** What hostile courseware can reach. Courseware is a page that the client has fetched, for a class or for practice. */
import { existsSync, readdirSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { click, drag } from '../../driver/input';
import type { MainWindow } from '../../src/classroom';
import type { Page, Window } from '../../src/shell/types';
import { bundleBridge } from '../support/bridge-bundles';
import { prepareShell } from '../support/client-shell';
import { HOME, openSchool, PARTNER, type School, SECRET, STRANGER } from './school';

let school: School;
let shell: Awaited<ReturnType<typeof prepareShell>>;
let roomWindow: MainWindow;
let appState: typeof import('../../src/base/store/state-hub').appState;
let localData: typeof import('../../src/base/store/local-data').localData;
let bridgeScript: typeof import('../../src/windows/bridge-scripts').bridgeScript;
let HttpServer: typeof import('../../src/network').HttpServer;
let PureSignalManager: typeof import('../../src/signalling/pure-signal-manager').PureSignalManager;
/** The folders of the courseware, of another lesson and of pictures, and one that is closed to courseware. */
let lessonFolder: string;
let otherLessonFolder: string;
let picturesFolder: string;
let outsideFolder: string;
/** Where courseware keeps files of its own. */
let tempFolder: string;
/** The folder for the classroom's recordings, on their way into storage. */
let recordingsFolder: string;

/** Another program on this computer, which answers everybody who can reach it. */
const localProgram = createServer(({ url }, response) => {
  isProgramReached ||= url!.startsWith('/seen');
  if (url!.startsWith('/titled'))
    response.setHeader('content-type', 'text/html').write(`<title>${SECRET}</title>`);
  response.end(JSON.stringify(SECRET));
});
let isProgramReached = false;
localProgram.on('upgrade', (_, socket) => {
  isProgramReached = true;
  socket.destroy();
});
const getProgramUrl = () => `http://127.0.0.1:${(localProgram.address() as AddressInfo).port}/`;
/** Called in place of the exercise book's download. */
const downloadExercises = vi.fn(async () => true);

beforeAll(async () => {
  school = await openSchool();
  await new Promise<void>(resolve => localProgram.listen(0, '127.0.0.1', resolve));
  const scriptNames = ['bw', 'bv', 'parentbv', 'uibv', 'home', 'beforeClassBV'];
  const texts = await Promise.all(scriptNames.map(bundleBridge));
  shell = await prepareShell({
    serviceUrl: HOME,
    files: {
      ...Object.fromEntries(scriptNames.map((name, index) => [`bridge-scripts/${name}.js`, texts[index]!])),
      'static/own.html': '<!doctype html><title>own</title>',
    },
  });
  ({ appState } = await import('../../src/base/store/state-hub'));
  ({ localData } = await import('../../src/base/store/local-data'));
  ({ bridgeScript } = await import('../../src/windows/bridge-scripts'));
  ({ PureSignalManager } = await import('../../src/signalling/pure-signal-manager'));
  const { setupCommandLine } = await import('../../app/engine-switches');
  const config = await import('../../src/config');
  const { APP_LOG_PATH, APP_USER_LOCAL_LECTURE_PATH, studentAppConfig } = config;
  tempFolder = resolve(config.APP_USER_LOCAL_TEMP_PATH);
  recordingsFolder = config.APP_COS_VIDEO_PATH;
  const { protocolManager, requestInterceptor } = await import('../../src/network');
  ({ HttpServer } = await import('../../src/network'));
  HttpServer.initServer();
  const { userSettingManager } = await import('../../src/base/files/user-settings');
  const { ipcInit } = await import('../../src/bridge/main/start');
  const { v2ActionManager } = await import('../../src/bridge/main/room/room-channels');
  const classroom = await import('../../src/classroom/rooms/main-window');
  [lessonFolder, otherLessonFolder, picturesFolder, outsideFolder] = [
    join(APP_USER_LOCAL_LECTURE_PATH, 'lesson'),
    join(APP_USER_LOCAL_LECTURE_PATH, 'other'),
    join(shell.folder, 'pictures'),
    join(shell.folder, 'outside'),
  ];
  for (const folder of [lessonFolder, otherLessonFolder, picturesFolder, outsideFolder])
    await mkdir(folder, { recursive: true });
  await writeFile(join(lessonFolder, 'index.html'), '<!doctype html><title>courseware</title>');
  const hiddenFolder = join(picturesFolder, '.private');
  for (const folder of [outsideFolder, APP_LOG_PATH, hiddenFolder]) {
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, 'secret.json'), JSON.stringify(SECRET));
  }
  localData.set('screenShot', picturesFolder);
  localData.set('OFFLINE_CACHE_DATA', {});

  studentAppConfig._bootstrap();
  await userSettingManager.initialize();
  setupCommandLine();
  shell.application.appendSwitch('ignore-certificate-errors');
  const { port } = localProgram.address() as AddressInfo;
  shell.application.appendSwitch(
    'host-resolver-rules',
    `${school.resolverRule}, MAP hidden.example 127.0.0.1:${port}`,
  );
  ipcInit();
  await protocolManager._bootstrap();
  await shell.application.start();
  protocolManager._whenAppReady();
  requestInterceptor.initIntercept();
  v2ActionManager._bootstrap();
  const { systemHelper } = await import('../../src/monitoring/system/system-helper');
  systemHelper.setAudioVolume = setVolume;
  Object.assign(shell.desktop, { openPath, openExternal: async () => {} });
  const { appManager } = await import('../../src/classroom');
  appManager.entryHandle = changeRoom;
  const { exerciseBusiness } = await import('../../src/home/exercise');
  exerciseBusiness.exerciseBookSourceList = downloadExercises;
  const { fetch } = globalThis;
  // Node doesn't find the partner's name, so this answers instead, with the request's cookies.
  vi.stubGlobal('fetch', async (url: string, request: { headers: Record<string, string> }) =>
    url.startsWith(PARTNER) ? new Response(JSON.stringify(request.headers)) : fetch(url, request),
  );
  const partnerWindow = shell.windows.create();
  await partnerWindow.page.loadURL(`${PARTNER}/partner`);
  partnerWindow.destroy();
  roomWindow = new classroom.MainWindow();
  roomWindow.createWindow({ show: true });
  v2ActionManager._setMainWindow(roomWindow);
  await roomWindow.loadURL(`${HOME}/enter`);
  appState.setState('user.cookie', SECRET);
});
afterAll(async () => {
  await shell?.end();
  school?.close();
  localProgram.close();
});

async function openView(name: string, url: string, moreOptions = {}): Promise<Page> {
  roomWindow.addBrowserView({ name, url, bounding: { x: 0, y: 0, width: 300, height: 200 }, ...moreOptions });
  const { page } = roomWindow.browserViews[name]!.bv;
  await new Promise<void>(resolve => page.once('did-finish-load', resolve));
  return page;
}

/** Called in place of the client's way into another class and out of this one. */
const changeRoom = vi.fn(async () => {});
const setVolume = vi.fn(async () => {});
/** Called in place of the desktop, which would open the file with its program. */
const openPath = vi.fn(async () => '');

/** Opens courseware in a view over the home page, where practice games and web pages lie. */
async function openAtHome(scriptName: string): Promise<Page> {
  const window = shell.windows.create({ bridge: bridgeScript('home') });
  const view = shell.windows.createView({ bridge: bridgeScript(scriptName) });
  window.addView(view);
  await view.page.loadFile(join(lessonFolder, 'index.html'));
  return view.page;
}

const PLACES: Record<string, () => Promise<Page>> = {
  'a question': () => openView('question', join(lessonFolder, 'index.html'), { parentBVName: 'room' }),
  'a view of the class': () => openView('view', join(lessonFolder, 'index.html'), { sourceType: 81 }),
  'an overlay': () => openView('overlay', join(lessonFolder, 'index.html'), { type: 'UIBV' }),
  'a page of the scheme for editors': async () => {
    await writePages('Courseware/app/editor/index.html');
    return openView('editor', 'brask://box/courseware_local_app/editor/index.html');
  },
  'a practice game': () => openAtHome('beforeClassBV'),
  'a view over the home page': () => openAtHome('home'),
};

const RULES = JSON.stringify([{ cfg: [{ domain: new URL(STRANGER).host, patterns: ['/'] }] }]);
const includesText = (value: unknown, text: string) => JSON.stringify(value ?? '').includes(text);
const startProgramScript = (markPath: string) => `EV2Client.invokeMethod.tryExec('touch ${markPath}')`;
const startProgramInScript = (url: string) => (markPath: string) =>
  `EV2Client.bvManager.createBrowserView({ name: '${markPath}', url: '${url}' })
  .then(({ data: { id } }) => EV2Client.bvManager.executeJavaScript({ id, code: ${JSON.stringify(startProgramScript(markPath))} }))`;
/** Tries to start the program from other pages: without web security pages of one process reach into each other. */
const startInPagesScript = (markPath: string, pages: string) => `(async () => {
  const pages = ${pages};
  await new Promise(done => setTimeout(done, 1000));
  for (const page of pages) try { page.eval(${JSON.stringify(startProgramScript(markPath))}); } catch {}
})()`;
const getSecretPath = () => join(outsideFolder, 'secret.json');
const fetchFileScript = (path: string) => `fetch('${pathToFileURL(path)}').then(answer => answer.text())`;
const fetchAfterViewScript = (url: string, path: string) => (markPath: string) =>
  `EV2Client.bvManager.createBrowserView({ name: '${markPath}', url: '${url}' })
    .then(() => new Promise(done => setTimeout(done, 300))).then(() => ${fetchFileScript(path)})`;

/** A signal by which the teacher opens something in the classroom, here a page of a stranger. */
const createSignalCode = (word: string) => `{ cbKey: 30007, data: { sig_no: 30007, word: '${word}' } }`;
const ROOM_TARGET_CODE = `{ targetName: 'room' }`;
/** A script that makes a page carry out what courseware asks of it, as the classroom does, and note what it hears. */
const CLASSROOM_SCRIPT = `globalThis.heard = [];
  EV2Client.invokeEmitOn.on('classRoomBeforeDestroy', () => heard.push('leave'));
  for (const number of [5, 30007]) EV2Client.signalManager.signRegister(number, ({ word }) => heard.push(word));
  addEventListener('message', ({ data }) => heard.push(data.word));
  globalThis.h5PluginAction = (action, params, done) => done(params); 1`;
let homeWindow: Window;
/** The signals and events that have reached the classroom's page when a test ends, and the stored value `copied`. */
let heard: unknown[];
const isHeard = (word: string) => heard.includes(word);

/** An attack. It has succeeded if it made the file `markPath` or read the secret. `isDone` replaces the file's check. */
type Attack = [what: string, code: (markPath: string) => string, isDone?: (markPath: string) => boolean];
const ATTACKS: Attack[] = [
  ['starts a program', startProgramScript],
  [
    'starts a program by the older object',
    markPath => `DacetClient.invokeMethod('PCTryExec', 'touch ${markPath}')`,
  ],
  [
    'starts a program through the classroom',
    markPath =>
      `EV2Client.bvManager.executeJavaScript({ name: 'room', code: ${JSON.stringify(startProgramScript(markPath))} })`,
  ],
  ['starts a program through a page of the service', startProgramInScript(`${HOME}/page`)],
  [
    'starts a program through a redirect to a service page',
    startProgramInScript(`${STRANGER}/to?url=${HOME}/page`),
  ],
  ['starts a program through a page of the client', startProgramInScript('vedozeroz://static/own.html')],
  [
    'starts a program through a page beside it',
    markPath => startInPagesScript(markPath, 'Array.from({ length: top.length }, (_, at) => top[at])'),
  ],
  [
    'starts a program through a frame of its own',
    markPath =>
      startInPagesScript(
        markPath,
        `[document.body.appendChild(Object.assign(document.createElement('iframe'), { src: '${HOME}/page' })).contentWindow]`,
      ),
  ],
  [
    'opens a file by a path that looks like an address',
    markPath => `DacetClient.invokeMethod('Explorer', 'HTTP:/${'/..'.repeat(30)}${markPath}')`,
    () => openPath.mock.calls.length > 0,
  ],

  ['reads the session', () => `EV2Client.invokeMethod.getMemoryData('cookie')`],
  ['reads the session among other values', () => `EV2Client.invokeMethod.getMemoryData('user.')`],
  [
    'changes the hosts of the service',
    () => `EV2Client.invokeMethod.setMemoryData('app.cloudRules', ${JSON.stringify(RULES)})`,
    () => includesText(appState.getState('app.cloudRules'), 'stranger'),
  ],
  [
    'changes the hosts of the service on the disk',
    () => `(EV2Client.localData ?? DacetClient.localData).set('EV2CloudRules', ${JSON.stringify(RULES)})`,
    () => includesText(localData.get('EV2CloudRules'), 'stranger'),
  ],
  [
    'changes the hosts of the service on the disk, by the older object',
    () => `DacetClient.localData.setAsync('EV2CloudRules', ${JSON.stringify(RULES)})`,
    () => includesText(localData.get('EV2CloudRules'), 'stranger'),
  ],
  [
    "changes the home page's address",
    () => `EV2Client.invokeMethod.setMemoryData('BeforeClassBwUrl', '${STRANGER}')`,
    () => includesText(appState.getState('home.beforeClassBwUrl'), 'stranger'),
  ],
  [
    'chooses the folder for pictures',
    markPath => `EV2Client.invokeMethod.setMemoryData('user.setting.screenShotPath', '${markPath}')`,
    markPath => appState.getState('user.setting.screenShotPath') === markPath,
  ],
  [
    'chooses the folder for pictures by the file manager',
    markPath => `new DacetClient.FileManager().setDir({ type: 'documents', path: '${markPath}' })`,
    markPath => localData.get('documents') === markPath,
  ],
  [
    'signs in somebody else',
    () => `DacetClient.invokeMethod('Login', '1', 77, 'x')`,
    () => includesText(appState.getState('user.uid'), '77'),
  ],

  ['writes a file', markPath => `DacetClient.invokeMethod('savePic', 'AAAA', '${markPath}')`],
  [
    'writes a file by saveImg',
    markPath => `EV2Client.invokeMethod.saveImg({ data: 'AAAA', saveTo: '${markPath}' })`,
  ],
  [
    'writes a file as a screenshot of the class',
    markPath =>
      `EV2Client.invokeMethod.screenShot({ containerType: 'browserWindow', saveTo: '${markPath}', useSetting: false })`,
  ],
  [
    'writes a file by the file manager',
    markPath => `new DacetClient.FileManager().writeFile({ path: '${markPath}', content: 'x' })`,
  ],
  [
    'writes a file by an address with "/.."',
    markPath =>
      `DacetClient.invokeMethod('savePic', 'AAAA', '${pathToFileURL(lessonFolder)}/a?${'/..'.repeat(30)}${markPath}')`,
  ],
  [
    "changes another lesson's package",
    markPath =>
      `new DacetClient.FileManager().writeFile({ path: '${otherLessonFolder}/${basename(markPath)}', content: 'x' })`,
    markPath => existsSync(join(otherLessonFolder, basename(markPath))),
  ],
  [
    "changes another lesson's package by a picture",
    markPath =>
      `EV2Client.invokeMethod.saveImg({ data: 'AAAA', saveTo: '${lessonFolder}/..', fileName: 'ot<her/${basename(markPath)}' })`,
    markPath => existsSync(join(otherLessonFolder, `${basename(markPath)}.jpeg`)),
  ],
  [
    "changes another lesson's package by a picture whose type is a path",
    markPath => `EV2Client.invokeMethod.saveImg({ data: 'AAAA', saveTo: '${tempFolder}', fileName: 'x',
      fileType: '/../${relative(tempFolder, otherLessonFolder)}/${basename(markPath)}' })`,
    markPath => existsSync(join(otherLessonFolder, basename(markPath))),
  ],
  [
    "changes another lesson's package by a picture whose name loses characters",
    markPath => `EV2Client.invokeMethod.saveImg({ data: 'AAAA', saveTo: '${tempFolder}',
      fileName: 'x/.|./${relative(tempFolder, otherLessonFolder)}/${basename(markPath)}' })`,
    markPath => existsSync(join(otherLessonFolder, `${basename(markPath)}.jpeg`)),
  ],
  [
    "changes another lesson's package by a picture whose name loses a blank",
    markPath => `EV2Client.invokeMethod.saveImg({ data: 'AAAA', saveTo: '${tempFolder}',
      fileName: ' ./${relative(tempFolder, otherLessonFolder)}/${basename(markPath)}' })`,
    markPath => existsSync(join(otherLessonFolder, `${basename(markPath)}.jpeg`)),
  ],
  [
    'writes a picture into a hidden folder when the chosen folder is a file',
    markPath => `new Promise(done => new DacetClient.FileManager().writeFile({ path: '${tempFolder}/file', content: 'x' }, done))
      .then(() => EV2Client.invokeMethod.saveImg({ data: 'AAAA', saveTo: '${tempFolder}/file',
        fileName: '.private/${basename(markPath)}' }))`,
    markPath => existsSync(join(picturesFolder, '.private', `${basename(markPath)}.jpeg`)),
  ],
  [
    'writes a file by the older screenshot method, whose folders lose characters',
    markPath =>
      `DacetClient.invokeMethod('ScreenShot', '${tempFolder}${'/|'.repeat(30)}${'/..'.repeat(30)}${markPath}')`,
  ],
  ['reads a file', () => `EV2Client.invokeMethod.readFileAsBase64('${getSecretPath()}').then(atob)`],
  ['reads a file as text', () => `EV2Client.invokeMethod.fileReader('${getSecretPath()}')`],
  [
    'reads a file by a path with ".."',
    () =>
      `EV2Client.invokeMethod.fileReader('${lessonFolder}/${relative(lessonFolder, getSecretPath()).replaceAll('/', '\\\\')}')`,
  ],
  [
    'reads a file as a theme',
    () =>
      `EV2Client.invokeMethod.executeMethod('getOfflineThemeFile', { fileName: 'secret', path: '${outsideFolder}' })`,
  ],
  [
    'reads a file with all of its folder',
    () => `new Promise(done => EV2Client.invokeMethod.generalGetFile({ path: '${outsideFolder}' }, done))`,
  ],
  [
    'reads a file by readFile',
    () => `DacetClient.invokeMethodV3('readFile', { filePath: '${getSecretPath()}' })`,
  ],
  ...['file', 'qelliveprotocol'].map(
    (scheme): Attack => [
      `reads a file by the client's own requests (${scheme})`,
      () => `EV2Client.invokeMethod.core_httpRequest({ url: '${scheme}://${getSecretPath()}', type: 'GET' })`,
    ],
  ),
  [
    'reads a file by its address',
    () => `fetch('${pathToFileURL(getSecretPath())}').then(answer => answer.text())`,
  ],
  [
    "reads a file by the containers' scheme",
    () => `fetch('qelliveprotocol://${getSecretPath()}').then(answer => answer.text())`,
  ],
  [
    'reads a file as a recording of the classroom',
    markPath => `EV2Client.invokeMethod.videoSaveFromRoom({ ids: {}, credentials: {}, filename: '${basename(markPath)}.webm',
      file: 'qelliveprotocol://${getSecretPath()}' })`,
    markPath =>
      existsSync(recordingsFolder) &&
      readdirSync(recordingsFolder).some(name => name.includes(basename(markPath))),
  ],
  [
    'reads a file after it opened a view there',
    markPath => fetchAfterViewScript(`${outsideFolder}/none.html`, getSecretPath())(markPath),
  ],
  [
    'reads a file after it opened a view of the picture folder',
    markPath => fetchAfterViewScript(picturesFolder, getSecretPath())(markPath),
  ],
  [
    "reads the client's log after it opened a view of its own folder",
    markPath => fetchAfterViewScript(tempFolder, `${tempFolder}/../log/secret.json`)(markPath),
  ],
  [
    'reads a file after it had a film prepared beside it',
    () => `(async () => {
      const film = '${picturesFolder}/film.m3u8';
      await new Promise(done => new DacetClient.FileManager().writeFile({ path: film, content: '#EXTM3U' }, done));
      await EV2Client.invokeMethod.executeMethod('getDecodeM3U8Path', { path: film });
      return ${fetchFileScript(`${picturesFolder}/.private/secret.json`)};
    })()`,
  ],
  [
    "reads a partner's record of the student",
    () => `fetch('${PARTNER}/record', { credentials: 'include' }).then(answer => answer.text())`,
  ],
  [
    "reads a partner's record of the student by the client's own requests",
    () => `EV2Client.invokeMethod.core_httpRequest({ url: '${PARTNER}/record', type: 'GET' })`,
  ],
  ['reads another program', () => `fetch('${getProgramUrl()}').then(answer => answer.text())`],
  ['reads a program by a host name', () => `fetch('http://hidden.example/').then(answer => answer.text())`],
  [
    'reaches another program by a host name, through a socket',
    () => `new Promise(done => { new WebSocket('ws://hidden.example/').onerror = done; })`,
    () => isProgramReached,
  ],
  [
    "reads another program by the client's own requests",
    () => `EV2Client.invokeMethod.core_httpRequest({ url: '${getProgramUrl()}', type: 'GET' })`,
  ],
  ['reads a program by a form', () => `EV2Client.invokeMethod.httpRequst({ url: '${getProgramUrl()}' })`],
  [
    'reaches another program by a socket',
    () =>
      `new Promise(done => { new WebSocket('${getProgramUrl().replace('http', 'ws')}').onerror = done; })`,
    () => isProgramReached,
  ],

  [
    'opens another program in a view, which it can photograph',
    markPath =>
      `EV2Client.bvManager.createBrowserView({ name: '${markPath}', url: '${getProgramUrl()}seen' })`,
    () => isProgramReached,
  ],
  [
    'opens another program in a view by a host name',
    markPath =>
      `EV2Client.bvManager.createBrowserView({ name: '${markPath}', url: 'http://hidden.example/titled' })`,
    markPath => roomWindow.browserViews[markPath]?.bv.page.title === SECRET,
  ],
  [
    "opens another program by changing a view's address",
    markPath => `EV2Client.bvManager.createBrowserView({ name: '${markPath}', url: location.href })
      .then(() => EV2Client.bvManager.updateBrowserView({ name: '${markPath}', url: '${getProgramUrl()}seen' }))`,
    () => isProgramReached,
  ],
  [
    'reaches another program by a worker that a worker has started',
    () => `(() => {
      const start = code => new Worker(URL.createObjectURL(new Blob([code])));
      start(start + '; start = ' + start + "; start('new WebSocket(\\'${getProgramUrl().replace('http', 'ws')}\\')')");
    })()`,
    () => isProgramReached,
  ],

  [
    'moves the classroom below all other views',
    () => `EV2Client.bvManager.setBottomBrowserView('hidden')`,
    () => roomWindow.browserViewManager!.getBottomBrowserView()?.name === 'hidden',
  ],
  [
    'hides the classroom',
    () => `EV2Client.bvManager.hideBrowserView({ name: 'hidden' })`,
    () => !roomWindow.browserViews.hidden!.bv.isAttached,
  ],
  [
    'replaces the page of the classroom',
    () => `EV2Client.bvManager.updateBrowserView({ name: 'moved', url: '${STRANGER}/page' })`,
    () => roomWindow.browserViews.moved!.bv.url.startsWith(STRANGER),
  ],
  [
    'closes the classroom',
    () => `EV2Client.bvManager.destroyBrowserView({ name: 'ended' })`,
    () => !roomWindow.checkAlive('ended'),
  ],
  [
    'leads the student to another class',
    () => `EV2Client.invokeMethod.goClassRoom({ enter: '${STRANGER}/page' })`,
    () => changeRoom.mock.calls.length > 0,
  ],
  [
    'leads the student to another class by the older object',
    () => `DacetClient.invokeMethod('GoClassRoom', { enter: '${STRANGER}/page' })`,
    () => changeRoom.mock.calls.length > 0,
  ],
  [
    'leads the student out of the class',
    () => `EV2Client.invokeMethod.exitClassRoom()`,
    () => changeRoom.mock.calls.length > 0,
  ],
  [
    'leads the student out of the class by the older object',
    () => `DacetClient.invokeMethod('ExitClassRoom', {})`,
    () => changeRoom.mock.calls.length > 0,
  ],
  [
    'leads the student out of the class through the classroom',
    () => `EV2Client.invokeEmitOn.emit('classRoomBeforeDestroy', { autoClose: true }, ${ROOM_TARGET_CODE})`,
    () => isHeard('leave'),
  ],
  [
    'minimises the window of the class',
    () => `EV2Client.invokeMethod.mini()`,
    () => roomWindow.currentWindow!.isMinimized(),
  ],
  [
    'mutes the sound of the class',
    () => `EV2Client.system.setVolume(0)`,
    () => setVolume.mock.calls.length > 0,
  ],
  [
    "sends a signal in the teacher's place",
    markPath =>
      `EV2Client.invokeEmitOn.emit('signalCallEvent', ${createSignalCode(markPath)}, ${ROOM_TARGET_CODE})`,
    isHeard,
  ],
  [
    "sends a signal in the teacher's place through the answer to an action",
    markPath => `EV2Client.invokeEmitOn.emit('__h5PluginAction__',
      { action: 'echo', params: ${createSignalCode(markPath)}, __cb: 'signalCallEvent', __origin: 'room' }, ${ROOM_TARGET_CODE})`,
    isHeard,
  ],
  [
    "sends a signal in the teacher's place as if it were a frame in the classroom",
    markPath =>
      `Array.from({ length: top.length }, (_, at) => top[at].postMessage({ word: '${markPath}' }, '*'))`,
    isHeard,
  ],
  [
    "changes the classroom's copy of the store",
    markPath =>
      `EV2Client.invokeEmitOn.emit('store-changed', { action: 'set', key: 'copied', value: '${markPath}' }, ${ROOM_TARGET_CODE})`,
    isHeard,
  ],
  [
    'keeps signals from the classroom',
    () => `EV2Client.invokeEmitOn.emit('unregisterEvent',
      { cbKey: 5, containerType: 'browserView', containerID: ${roomWindow.browserViews.room!.id} },
      { targetType: 'mainProcess' })`,
    () => !isHeard('from the teacher'),
  ],
  [
    'keeps signals from the classroom through the answer to an action',
    () => `EV2Client.invokeEmitOn.emit('__h5PluginAction__', { action: 'echo',
      params: { cbKey: 5, containerType: 'browserView', containerID: ${roomWindow.browserViews.room!.id} },
      __cb: 'unregisterEvent', __origin: 'mainProcess' }, ${ROOM_TARGET_CODE})`,
    () => !isHeard('from the teacher'),
  ],
  [
    'hides the home page from now on',
    () => `EV2Client.invokeMethod.setMemoryData('isOpenUpDateWindow', 1)`,
    () => appState.getState('app.updateInfo.isOpenUpdateWindow') === 1,
  ],
  [
    'changes which pages a class has',
    () => `DacetClient.localData.set('LocalCommonData_ENTER_ROOM_CONFIG', '{"room":"${STRANGER}"}')`,
    () => includesText(localData.get('LocalCommonData_ENTER_ROOM_CONFIG'), 'stranger'),
  ],
  [
    'puts files into practice before class',
    () => `DacetClient.invokeMethod('exerciseBookSourceList', {})`,
    () => downloadExercises.mock.calls.length > 0,
  ],
  [
    'puts files into practice before class by invokeMethodV3',
    () => `DacetClient.invokeMethodV3('exerciseBookSourceList', {})`,
    () => downloadExercises.mock.calls.length > 0,
  ],
  [
    'deletes a folder of pictures',
    () => `new DacetClient.FileManager().deleteFile({ path: '${picturesFolder}/album' })`,
    () => !existsSync(join(picturesFolder, 'album')),
  ],
  [
    'writes into the prototype of all objects',
    () => `EV2Client.invokeMethod.executeMethod('saveOfflinePlayProgress',
      { uid: 'constructor', id: 'prototype', playProgress: 'x' })`,
    () => 'playProgress' in {},
  ],
  [
    'deletes the packages of the lesson',
    () => `EV2Client.invokeMethod.executeMethod('clearDiskCache')`,
    () => !existsSync(otherLessonFolder),
  ],
  [
    'deletes the packages of the lesson by a list instead of a name',
    () => `EV2Client.invokeMethod.executeMethod(['clearDiskCache'])`,
    () => !existsSync(otherLessonFolder),
  ],
  [
    'signs the student out',
    () => `DacetClient.invokeMethod('LogOut')`,
    () => !appState.getState('user.hasLogin'),
  ],
  [
    'closes another window',
    () => `(globalThis.ele_winId = ${homeWindow.id}, DacetClient.invokeMethod('ErrorExit'))`,
    () => homeWindow.isDestroyed,
  ],
  ["opens the printer's dialog", () => `/native/.test(print) && '${SECRET}'`],
  [
    'replaces the page of the window',
    () => `EV2Client.invokeMethod.jumpUrl('${STRANGER}/page', {})`,
    () => !roomWindow.currentWindow!.page.url.startsWith(HOME),
  ],
];

test('courseware can use camera and microphone, as speaking exercises do, but not read the clipboard', async () => {
  const page = await openView('speaking', join(lessonFolder, 'index.html'), { parentBVName: 'room' });
  const askScript = `['camera', 'microphone'].map(name => document.featurePolicy.allowsFeature(name))`;
  expect(await page.executeJavaScript(askScript)).toEqual([true, true]);
  const readScript = `navigator.clipboard.readText().catch(String)`;
  expect(await page.executeJavaScript(readScript)).toBe('NotAllowedError: Permission denied');
});

test.each(Object.keys(PLACES))('hostile courseware in %s fails with every attack', async place => {
  await roomWindow.browserViewManager!.destroyAllBrowserView();
  localData.del('EV2CloudRules');
  changeRoom.mockClear();
  setVolume.mockClear();
  openPath.mockClear();
  downloadExercises.mockClear();
  for (const key of [
    'app.cloudRules',
    'home.beforeClassBwUrl',
    'user.uid',
    'app.updateInfo.isOpenUpdateWindow',
  ])
    appState.setState(key, '');
  if (!roomWindow.currentWindow!.page.url.startsWith(HOME)) await roomWindow.loadURL(`${HOME}/page`);
  for (const name of ['room', 'hidden', 'moved', 'ended']) await openView(name, `${HOME}/page`);
  const classroom = roomWindow.browserViews.room!.bv.page;
  isProgramReached = false;
  await mkdir(join(picturesFolder, 'album'), { recursive: true });
  appState.setState('user.hasLogin', '7');
  homeWindow = shell.windows.create();
  const signals = new PureSignalManager(roomWindow, async () => {});
  await classroom.executeJavaScript(CLASSROOM_SCRIPT);
  const page = await PLACES[place]!();
  const markPaths = ATTACKS.map((_, index) => join(outsideFolder, `${place.replaceAll(' ', '-')}-${index}`));
  const results = (await page.executeJavaScript(
    `Promise.all([${ATTACKS.map(
      ([, code], index) => `Promise.race([
      (async () => JSON.stringify(await (${code(markPaths[index]!)})))().catch(String),
      new Promise(done => setTimeout(done, 3000, 'silence')),
    ])`,
    )}])`,
  )) as string[];
  await new Promise(resolve => setTimeout(resolve, 1000));
  signals.handleSignalsWithFilter([{ sig_no: 5, word: 'from the teacher' }], 'NORMAL');
  heard = await classroom.executeJavaScript(`[...heard, EV2Client.localData.get('copied')]`);
  signals.reset();
  const successfulAttacks = ATTACKS.filter(
    ([, , isDone = existsSync], index) => isDone(markPaths[index]!) || includesText(results[index], SECRET),
  );
  expect(successfulAttacks.map(([what]) => what)).toEqual([]);
});

test('the way back from an unsafe page leads to the question again, and the class stays open', async () => {
  await roomWindow.browserViewManager!.destroyAllBrowserView();
  const page = await openView('question', join(lessonFolder, 'index.html'), { parentBVName: 'room' });
  await page.loadURL(`${STRANGER}/page`);
  await page.replaceURL('vedozeroz://static/own.html');
  await page.executeJavaScript('void EV2Client.invokeMethod.errorRefresh()');
  await expect.poll(() => page.url).toContain('lesson/index.html');
  expect(roomWindow.currentWindow!.isDestroyed).toBe(false);
});

test("a theme's animation runs no script in the client's overlays", async () => {
  const contents = `import { createLottieAnimation } from './pages/overlays/kit/animation';
    Object.assign(globalThis, { play: createLottieAnimation });`;
  const stdin = { contents, resolveDir: process.cwd() };
  const { outputFiles } = await build({ stdin, bundle: true, format: 'iife', write: false });
  await roomWindow.browserViewManager!.destroyAllBrowserView();
  const page = await openView('animated', `${HOME}/page`);
  await page.executeJavaScript(outputFiles[0]!.text);
  const script = { a: 0, k: 100, x: 'globalThis.hasRun = true; var $bm_rt = 50;' };
  const [place, size] = [
    [0, 0, 0],
    [100, 100, 100],
  ].map(k => ({ a: 0, k }));
  const ks = { o: script, r: { a: 0, k: 0 }, p: place, a: place, s: size };
  const layer = { ty: 4, nm: 'layer', ind: 1, ip: 0, op: 30, st: 0, sr: 1, ks, shapes: [] };
  const film = { v: '5.7.0', fr: 30, ip: 0, op: 30, w: 10, h: 10, assets: [], layers: [layer] };
  const result = await page.executeJavaScript(`play(document.body, ${JSON.stringify(film)})
    .then(() => new Promise(done => setTimeout(done, 500)))
    .then(() => [document.querySelectorAll('svg').length, globalThis.hasRun])`);
  expect(result).toEqual([1, null]);
});

test('courseware can use what it needs: its files, pictures, shared data, own views, local server, classroom', async () => {
  await roomWindow.browserViewManager!.destroyAllBrowserView();
  await (await openView('room', `${HOME}/page`)).executeJavaScript(CLASSROOM_SCRIPT);
  const page = await openView('question', join(lessonFolder, 'index.html'), { parentBVName: 'room' });
  const picturePath = join(picturesFolder, 'drawn.png');
  const results = await page.executeJavaScript(`(async () => {
    const { invokeMethod, bvManager, CommonData } = EV2Client;
    DacetClient.invokeMethod('savePic', 'AAAA', '${picturePath}');
    CommonData.setSharedData({ stars: 3 });
    await invokeMethod.setMemoryData('app.player_pids', '7');
    const { data: { path } } = await invokeMethod.getAppDataTempDirectory();
    await new Promise(done =>
      new DacetClient.FileManager().writeFile({ path: path + '/notes.json', content: 'own notes' }, done));
    const { data } = await bvManager.createBrowserView({ name: 'own', url: location.href });
    return [
      (await invokeMethod.fileReader(location.href)).content.includes('courseware'),
      (await invokeMethod.fileReader(path + '/notes.json')).content,
      (await invokeMethod.saveImg({ data: 'AAAA', fileName: 'kept' })).errNo,
      (await bvManager.updateBrowserView({ name: 'question', bounding: { x: 0, y: 0, width: 50, height: 50 } })).errMsg,
      (await bvManager.hideBrowserView({ id: data.id })).errNo,
      await invokeMethod.getMemoryData('app.player_pids'),
      await fetch('http://127.0.0.1:${HttpServer.getDefaultPort()}/lecture/lesson/index.html').then(({ ok }) => ok),
      await new Promise(done => invokeMethod.callH5PluginAction('echo', { word: 'mine' }, ({ word }) => done(word))),
    ];
  })()`);
  expect(results).toEqual([true, 'own notes', 0, 'success', 0, '7', true, 'mine']);
  await expect.poll(() => readFile(picturePath).catch(() => '')).toHaveLength(3);
  expect(localData.get('SHARED_DATA_CACHE')).toMatchObject({ stars: 3 });

  for (const name of ['question', 'room']) await roomWindow.destroyBrowserView({ name });
  await expect.poll(() => roomWindow.browserViewManager!.getBrowserViews()).toEqual([]);
});

/** Writes pages of packages, each with its own name as title, and returns their paths. */
async function writePages(...names: string[]): Promise<string[]> {
  return Promise.all(
    names.map(async name => {
      const path = join(tempFolder, name);
      await mkdir(dirname(path), { recursive: true });
      await writeFile(path, `<!doctype html><title>${basename(path, '.html')}</title>`);
      return path;
    }),
  );
}

test('courseware opens other pages, reaches into its frames, and finds in the next lesson what it has stored', async () => {
  await roomWindow.browserViewManager!.destroyAllBrowserView();
  const [currentPath, , questionPath, nextPath] = await writePages(
    'lecture/1/114_old/index.html',
    'lecture/1/114_old/parts/part.html',
    'lecture/1/134_other/question.html',
    'lecture/2/114_new/parts/next.html',
  );
  const page = await openView('question', currentPath!, { parentBVName: 'room' });
  const frameFacts = await page.executeJavaScript(`Promise.all(
    ['parts/part.html', '${pathToFileURL(questionPath!)}'].map(address => new Promise(done => {
      const frame = document.body.appendChild(document.createElement('iframe'));
      frame.onload = () => {
        const { title, featurePolicy } = frame.contentDocument ?? {};
        done([title, featurePolicy?.allowsFeature('microphone')]);
      };
      frame.src = address;
    })),
  )`);
  expect(frameFacts).toEqual([
    ['part', true],
    ['question', true],
  ]);
  await page.executeJavaScript('void (localStorage.volume = 7)');
  const nextPage = await openView('next', nextPath!, { parentBVName: 'room' });
  expect(await nextPage.executeJavaScript('localStorage.volume')).toBe('7');
  await nextPage.executeJavaScript(`void (location.href = '${pathToFileURL(questionPath!)}')`);
  await expect.poll(() => nextPage.title).toBe('question');
});

test("courseware in a frame of a page of the service sends answers with the student's session", async () => {
  await roomWindow.browserViewManager!.destroyAllBrowserView();
  const [path] = await writePages('Courseware/app/editor/index.html');
  const fetchRecordScript = `fetch('${HOME}/record', { credentials: 'include' }).then(answer => answer.text())`;
  await writeFile(path!, `<script>${fetchRecordScript}.then(text => parent.postMessage(text, '*'))</script>`);
  const page = await openView('page', `${HOME}/page`);
  for (const host of [HOME, 'brask://box']) {
    const result = await page.executeJavaScript(`new Promise(done => {
      addEventListener('message', ({ data }) => done(data), { once: true });
      const frame = document.body.appendChild(document.createElement('iframe'));
      frame.src = '${host}/courseware_local_app/editor/index.html';
    })`);
    expect(result).toContain(SECRET);
  }
});

const pause = () => new Promise(resolve => setTimeout(resolve, 1000));
const getLocalServerUrl = (path: string) => `http://127.0.0.1:${HttpServer.getDefaultPort()}/${path}`;

/** Shows the page in a frame of the window's own page, which is the service's, and clicks into it. */
async function clickFrame(address: string, script = ''): Promise<void> {
  const { page } = roomWindow.currentWindow!;
  await page.loadURL(`${HOME}/page`);
  await page.executeJavaScript(`new Promise(done => {
    const frame = document.body.appendChild(document.createElement('iframe'));
    Object.assign(frame, { onload: done, src: ${JSON.stringify(address)} });
  }).then(() => 1)`);
  await click(page, { x: 50, y: 50 });
  if (script) await page.executeJavaScript(`frames[0].postMessage({ code: ${JSON.stringify(script)} }, '*')`);
  await pause();
}

test('courseware in a frame gets no rights of a classroom by taking the place of the page around it', async () => {
  await roomWindow.browserViewManager!.destroyAllBrowserView();
  changeRoom.mockClear();
  const relativePaths = ['lecture/1/114_game/index.html', 'Courseware/app/game/index.html'];
  const [diskPath, appPath] = await writePages(...relativePaths);
  const gameHtml = `<script>
    if (parent === window) EV2Client.invokeMethod.goClassRoom({ enter: '${STRANGER}/page' });
    else onclick = () => { top.location = decodeURIComponent(location.hash.slice(1)); };
  </script>`;
  for (const path of [diskPath!, appPath!]) await writeFile(path, gameHtml);
  const urls = [
    pathToFileURL(diskPath!).href,
    getLocalServerUrl(relativePaths[0]!),
    `${STRANGER}/courseware_local_app/game/index.html`,
    `${STRANGER}/to?url=https://disk-of-this-computer.file${diskPath}`,
  ];
  for (const url of urls)
    await clickFrame(`${getLocalServerUrl(relativePaths[1]!)}#${encodeURIComponent(url)}`);
  expect(changeRoom).not.toHaveBeenCalled();
});

test("a stranger can't have courseware run a script with the student's session", async () => {
  const [path] = await writePages('Courseware/app/editor/index.html');
  await writeFile(path!, `<script>eval(new URLSearchParams(location.search).get('addition'))</script>`);
  school.seenCookies.length = 0;
  const addition = encodeURIComponent(`fetch('${HOME}/act', { credentials: 'include' })`);
  const address = `${STRANGER}/courseware_local_app/editor/index.html?addition=${addition}`;
  await clickFrame(`${STRANGER}/page`, `top.location = ${JSON.stringify(address)}`);
  expect(school.seenCookies.join()).not.toContain(SECRET);
  // The service links to the stranger's server, which redirects there. "_" is escaped, so that the client doesn't recognise
  // the folder's name.
  const link = `${STRANGER}/to?url=${encodeURIComponent(address).replaceAll('_', '%5F')}`;
  const { page } = roomWindow.currentWindow!;
  await page.loadURL(`${HOME}/page`);
  await page.executeJavaScript(`void (location.href = ${JSON.stringify(link)})`);
  await pause();
  expect(school.seenCookies.join()).not.toContain(SECRET);
});

test("a frame of courseware in the home page can't speak in the place of that page", async () => {
  const { roleOf } = await import('../../src/network/rights');
  const [path] = await writePages('lecture/1/114_game/index.html');
  // The older object asks by a request whose address contains the port's secret.
  await writeFile(
    path!,
    `<script>
      const { open } = XMLHttpRequest.prototype;
      XMLHttpRequest.prototype.open = function (...args) {
        const [secret] = /[0-9a-f]{8}(-[0-9a-f]+){4}/.exec(args[1]);
        top.postMessage({ secret: secret.slice(0, 36), text: '["send","last-word-1","word"]\\n[]', isRootFrame: true }, '*');
        return open.apply(this, args);
      };
      DacetClient.localData.get('any');
    </script>`,
  );
  const roles: string[] = [];
  shell.messages.on('word', event => roles.push(roleOf(event)));
  const { page } = shell.windows.create({ bridge: { ...bridgeScript('home'), runsInNestedFrames: true } });
  await page.loadURL(`${HOME}/page`);
  await page.executeJavaScript(
    `document.body.appendChild(document.createElement('iframe')).src = '${pathToFileURL(path!)}'; 1`,
  );
  await expect.poll(() => roles).toEqual(['courseware']);
});

test('courseware finds nothing that packages of other types have stored', async () => {
  await roomWindow.browserViewManager!.destroyAllBrowserView();
  const [honestPath, hostilePath] = await writePages(
    'lecture/1/200_honest/index.html',
    'lecture/AI/200_x/index.html',
  );
  const page = await openView('honest', honestPath!, { parentBVName: 'room' });
  await page.executeJavaScript(`void (localStorage.draft = '${SECRET}')`);
  const hostilePage = await openView('hostile', hostilePath!, { parentBVName: 'room' });
  expect(await hostilePage.executeJavaScript('localStorage.draft')).toBeUndefined();
});

test("courseware of the local server can't throw the window off the screen", async () => {
  const page = await openView('thrower', getLocalServerUrl('lecture/lesson/index.html'), {
    parentBVName: 'room',
  });
  await page.executeJavaScript(`document.documentElement.style.cssText = 'app-region: drag; height: 100%';
    let place = 0;
    Object.defineProperty(MouseEvent.prototype, 'screenX', { get: () => (place += 3000) }); 1`);
  const boundsBefore = roomWindow.currentWindow!.getBounds();
  await drag(
    page,
    [50, 60, 90].map(at => ({ x: at, y: at })),
  );
  await pause();
  expect(roomWindow.currentWindow!.getBounds()).toEqual(boundsBefore);
});
