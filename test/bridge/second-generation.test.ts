/** The host object of classroom pages in a real window with real views. */
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { peer as bridgePeer } from '../../service/peers/bridge';
import { peer as reportsPeer } from '../../service/peers/monitoring';
import { Service } from '../../service/server';
import type { MainWindow } from '../../src/classroom';
import type { Page } from '../../src/shell/types';
import { bundleBridge } from '../support/bridge-bundles';
import { BUILT_CLIENT } from '../support/built-client';
import { prepareShell } from '../support/client-shell';

let service: Service;
let shell: Awaited<ReturnType<typeof prepareShell>>;
let roomWindow: MainWindow;
let page: Page;

beforeAll(async () => {
  service = await new Service([bridgePeer, reportsPeer]).start();
  const scriptNames = ['bw', 'bv', 'parentbv', 'client-ui', 'processor'];
  const texts = await Promise.all(scriptNames.map(bundleBridge));
  shell = await prepareShell({
    serviceUrl: service.origin,
    files: {
      ...Object.fromEntries(scriptNames.map((name, index) => [`bridge-scripts/${name}.js`, texts[index]!])),
      'static/clientUI/ui_dialog_default.html': '<script>runDialog = () => {}</script>',
      // Child processes do the slow work. They must run from the built client, because their packages lie beside it.
      ...Object.fromEntries(
        ['monitoring', 'downloads'].map(name => [
          `child/${name}.js`,
          `import ${JSON.stringify(`${BUILT_CLIENT}/child/${name}.js`)};`,
        ]),
      ),
    },
  });
  const { studentAppConfig } = await import('../../src/config');
  const { protocolManager } = await import('../../src/network');
  const { userSettingManager } = await import('../../src/base/files/user-settings');
  const { appState, STATE } = await import('../../src/base/store/state-hub');
  const { ipcInit } = await import('../../src/bridge/main/start');
  const { v2ActionManager } = await import('../../src/bridge/main/room/room-channels');
  const { appManager, connectClassroom } = await import('../../src/classroom');
  const classroom = await import('../../src/classroom/rooms/main-window');
  studentAppConfig._bootstrap();
  await userSettingManager.initialize();
  appState.setState(STATE.APP.QEL_SYS_INFO, { systemVersionCode: '10', systemTypeName: 'test' });
  ipcInit();
  await protocolManager._bootstrap();
  // As in the client: pages load files of the disk.
  shell.application.appendSwitch('disable-web-security');
  // Fake devices, so that there are a microphone, a loudspeaker and a camera on every computer.
  for (const kind of ['device', 'ui']) shell.application.appendSwitch(`use-fake-${kind}-for-media-stream`);
  await shell.application.start();
  protocolManager._whenAppReady();

  connectClassroom({ pageChannels: v2ActionManager });
  appManager.bindEvent();
  v2ActionManager._bootstrap();
  roomWindow = new classroom.MainWindow();
  roomWindow.createWindow({ show: true });
  v2ActionManager._setMainWindow(roomWindow);
  page = roomWindow.currentWindow!.page;
  await roomWindow.loadURL(`${service.origin}/bridge-page`);
});

afterAll(async () => {
  await shell?.end();
  await service?.close();
});

test('every method answers as the contract says', async () => {
  const { calls, differences } = await page.executeJavaScript('callAll()');
  expect(differences.join('\n')).toBe('');
  expect(calls).toBeGreaterThan(90);
  // All players of these calls have run in one page.
  const playerPids = await page.executeJavaScript(`EV2Client.invokeMethod.getMemoryData('app.player_pids')`);
  expect(playerPids).toMatch(/^[1-9]\d*$/);
});

test('a page that uses a copy of the host object can close its window, too', async () => {
  expect(await page.executeJavaScript('typeof { ...EV2Client }.close')).toBe('function');
});

test('a named channel answers new requests for as long as it should, and sends messages to the named window', async () => {
  const { systemChannel } = await import('../../src/bridge/main/room/named-channels');
  const { v2ActionManager } = await import('../../src/bridge/main/room/room-channels');
  const requestSum = () =>
    page.executeJavaScript(`EV2Client.system.send('sum', 1, 2).then(({ data }) => data, error => error)`);
  systemChannel.on('sum', (a: number, b: number) => a + b);
  expect(() => systemChannel.on('sum', () => 0)).toThrow('消息处理 sum 已存在');
  expect(await requestSum()).toBe(3);
  systemChannel.off('sum');
  expect(await requestSum()).toBe('未知的 IPC 消息 sum');
  systemChannel.on('sum', () => 0);
  // The next class, in the same window.
  v2ActionManager._destroy();
  v2ActionManager._bootstrap();
  v2ActionManager._setMainWindow(roomWindow);
  expect(await requestSum()).toBe('未知的 IPC 消息 sum');

  await page.executeJavaScript(`{
    news = [];
    const stop = EV2Client.system.on('news', (...values) => news.push(values) === 2 && stop());
  }`);
  systemChannel.send('news', page.id + 1, 'for another window');
  systemChannel.send('other news', page.id, 'for other listeners');
  systemChannel.send('news', page.id, 1, 2);
  systemChannel.send('news', undefined, 'for all');
  systemChannel.send('news', page.id, 'after the listener was removed');
  expect(await page.executeJavaScript('news')).toEqual([[1, 2], ['for all']]);
});

test('a click in a dialog reaches only the page that has opened the dialog', async () => {
  const address = `${service.origin}/bridge-page/room-view`;
  const viewId = await page.executeJavaScript(
    `EV2Client.bvManager.createBrowserView({ name: 'room', url: '${address}' }).then(({ data }) => data.id)`,
  );
  const viewPage = shell.windows.pageById(viewId)!;
  onTestFinished(() => roomWindow.browserViewManager!.destroyAllBrowserView());
  await viewPage.executeJavaScript('0');
  const openDialog = (asker: Page) =>
    asker.executeJavaScript(`(() => {
      heard = [];
      const onClick = name => close => void (heard.push(name), close());
      EV2Client.clientUI.dialog({
        msg: 'Leave?',
        confirmBtn: { text: 'Yes', onClick: onClick('yes') },
        closeBtn: { text: 'No', onClick: onClick('no') },
      });
    })()`);
  const listDialogs = () => page.window!.views.filter(({ page: { url } }) => url.includes('dialog'));
  await openDialog(page);
  await expect.poll(() => listDialogs().length).toBe(1);
  await openDialog(viewPage);
  await expect.poll(() => listDialogs().length).toBe(2);

  // The dialog may be gone before it can tell that it was clicked.
  const click = (dialog: Page, button: string) =>
    dialog.executeJavaScript(`UIChannel.dialogEvent('${button}BtnClick')`).catch(() => {});
  const [first, second] = listDialogs();
  await click(second!.page, 'close');
  await click(first!.page, 'confirm');
  const readHeard = () => Promise.all([page, viewPage].map(asker => asker.executeJavaScript('heard')));
  await expect.poll(readHeard).toEqual([['yes'], ['no']]);
  await expect.poll(() => listDialogs().length).toBe(0);
});

test("the lesson's container manager also answers the window's own page", async () => {
  roomWindow.onMainMessage((name, { cbKey }, { sourceID: targetId }) => {
    if (name !== 'ContainerManagerEnsureClose') return;
    roomWindow.send2RenderProcess(
      'ContainerManagerReturn',
      { cbKey, errstr: '', data: 'closed' },
      { targetId },
    );
  });
  const closeScript = `Promise.race([
    EV2Client.containerManager.close({ name: 'game', type: 1 }),
    new Promise(resolve => setTimeout(resolve, 2000, 'silence')),
  ])`;
  expect(await page.executeJavaScript(closeScript)).toBe('closed');
});

test.each(['the page asks to leave', 'the window is closed'])(
  'what the pages of a class save while it ends is stored: %s',
  async way => {
    const { appManager, connectClassroom, EV2AppInit } = await import('../../src/classroom');
    const { v2ActionManager } = await import('../../src/bridge/main/room/room-channels');
    const { localData } = await import('../../src/base/store/local-data');
    const { globalEventHub } = await import('../../src/base/events/lifecycle-hub');
    connectClassroom({ pageChannels: v2ActionManager });
    appManager.bindEvent();
    EV2AppInit.GoClassRoom({ enter: `${service.origin}/bridge-page` });
    const { mainManager } = EV2AppInit;
    const window = mainManager!.currentWindow;
    await new Promise<void>(resolve => window!.page.once('did-finish-load', resolve));
    mainManager!.addBrowserView({ name: 'room', url: `${service.origin}/bridge-page/room-view` });
    const viewPage = mainManager!.browserViews.room!.bv.page;
    await new Promise<void>(resolve => viewPage.once('did-finish-load', resolve));
    mainManager!.addBrowserView({ name: 'question', url: `${service.origin}/bridge-page/room-view` });
    const questionPage = mainManager!.browserViews.question!.bv.page;
    await new Promise<void>(resolve => questionPage.once('did-finish-load', resolve));
    // As the services of a class do with courseware.
    globalEventHub.once('APP_BEFORE_CLASSEXIT', () => mainManager!.destroyBrowserView({ name: 'question' }));
    const savedNames: string[] = [];
    for (const [name, page] of Object.entries({
      window: window!.page,
      view: viewPage,
      question: questionPage,
    })) {
      savedNames.push(`${way} ${name} told`, `${way} ${name} left`);
      await page.executeJavaScript(`(() => {
      const save = when => void EV2Client.invokeMethod.feStorageLocalData({
        type: 'write', name: '${way} ${name} ' + when, data: 40,
      });
      EV2Client.invokeMethod.beforeBwClose(() => save('told'));
      addEventListener('pagehide', () => save('left'));
    })()`);
    }
    if (way === 'the window is closed') window!.close();
    else await viewPage.executeJavaScript('void EV2Client.invokeMethod.exitClassRoom()');
    const findMissing = () => savedNames.filter(name => localData.get(`FE_${name}`) === undefined);
    await expect.poll(findMissing, { timeout: 5000 }).toEqual([]);
  },
);
