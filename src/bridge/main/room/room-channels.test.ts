import { beforeEach, expect, test, vi } from 'vitest';
import {
  type FakePage,
  type FakeWindow,
  fakeShell,
  requestFromPage,
  resetFakeShell,
} from '../../../../test/support/fake-shell';
import { appState, STATE } from '../../../base/store/state-hub';
import { appManager } from '../../../classroom';
import { MainWindow } from '../../../classroom/rooms/main-window';
import { runtimeConfig, studentAppConfig } from '../../../config';
import { sourceManager } from '../../../courseware/source-manager';
import { systemChannel } from './named-channels';
import { V2ActionManager } from './room-channels';

beforeEach(resetFakeShell);

function openPage(): FakePage {
  const page = fakeShell.windows.create().page as FakePage;
  return Object.assign(page, { url: `${runtimeConfig.appHost}/student/room` });
}

test('classroom calls are answered only while a class is open, also in the next class', async () => {
  const page = openPage();
  const manager = new V2ActionManager(fakeShell.messages as never);
  const ask = (channel: string, ...args: unknown[]) => requestFromPage(page, channel, ...args);
  await expect(ask('EV2IsSupportEyepro', {})).rejects.toThrow('nobody answers');
  for (const lesson of ['first', 'second']) {
    manager._bootstrap();
    // A second start changes nothing.
    manager._bootstrap();
    expect(await ask('EV2IsSupportEyepro', { lesson }), lesson).toMatchObject({ arg: { lesson }, errNo: 0 });
    manager._destroy();
    await expect(ask('EV2IsSupportEyepro', {})).rejects.toThrow('nobody answers');
  }
});

test('classroom calls fail with a clear message while no classroom window is open', async () => {
  const page = openPage();
  const manager = new V2ActionManager(fakeShell.messages as never);
  manager._bootstrap();
  const ask = (channel: string, ...args: unknown[]) => requestFromPage(page, channel, ...args);
  const noWindowError = { errNo: 1, errMsg: 'no classroom window is open' };
  expect(await ask('EV2Mini', { bwId: 1 })).toEqual({
    funcName: 'EV2Mini',
    arg: { bwId: 1 },
    ...noWindowError,
  });
  expect(await ask('LectureStart', {})).toMatchObject(noWindowError);
  await expect(ask('EV2IsMax', {})).rejects.toThrow(noWindowError.errMsg);

  const room = new MainWindow();
  room.currentWindow = page.window;
  manager._setMainWindow(room);
  expect(await ask('EV2IsMax', {})).toMatchObject({ errNo: 0, isMax: true });
});

test('a view with the former size of the window fills the window, even if that has grown since', async () => {
  studentAppConfig._bootstrap();
  const page = openPage();
  const manager = new V2ActionManager(fakeShell.messages as never);
  manager._bootstrap();
  const ask = (channel: string, ...args: unknown[]) => requestFromPage(page, channel, ...args);
  const room = new MainWindow();
  const window = room.createWindow({ width: 1070, height: 680 }) as FakeWindow;
  manager._setMainWindow(room);

  const { data } = (await ask('EV2GetContentSize', {})) as { data: [number, number] };
  const openView = (name: string, [width, height]: [number, number]) =>
    ask('EV2CreateBrowserView', { name, url: '', bounding: { x: 0, y: 0, width, height } });
  window.setSize(1920, 1061);
  await openView('room', data);
  await openView('note', [300, 200]);
  const sizes = window.views.map(view => view.getBounds());
  expect(sizes).toMatchObject([
    { width: 1920, height: 1061 },
    { width: 300, height: 200 },
  ]);
});

test('a page of the last class can neither open a view in the window of the next class nor end that', async () => {
  studentAppConfig._bootstrap();
  const manager = new V2ActionManager(fakeShell.messages as never);
  manager._bootstrap();
  const pageOfLastClass = openPage();
  const nextRoom = new MainWindow();
  const window = nextRoom.createWindow({ width: 1070, height: 680 }) as FakeWindow;
  manager._setMainWindow(nextRoom);
  pageOfLastClass.end();
  const answer = await requestFromPage(pageOfLastClass, 'EV2CreateBrowserView', { name: 'praise', url: '' });
  expect(answer).toMatchObject({ errNo: 1 });
  expect(window.views).toEqual([]);

  const entryHandle = vi.spyOn(appManager, 'entryHandle').mockResolvedValue();
  await requestFromPage(pageOfLastClass, 'EV2ExitClassRoom', { bwId: window.id - 1 });
  expect(await requestFromPage(pageOfLastClass, 'LectureClose', {})).toMatchObject({ errNo: 1 });
  expect(entryHandle).not.toHaveBeenCalled();
  // A view of this class may close itself before it asks to leave.
  await requestFromPage(pageOfLastClass, 'EV2ExitClassRoom', { bwId: window.id });
  expect(entryHandle).toHaveBeenCalledOnce();
});

test("a student who has left the room does not follow the lesson into the next one, but the room's page may enter another class", async () => {
  const manager = new V2ActionManager(fakeShell.messages as never);
  manager._bootstrap();
  const page = openPage();
  const room = new MainWindow();
  room.currentWindow = page.window;
  manager._setMainWindow(room);
  const entryHandle = vi.spyOn(appManager, 'entryHandle').mockClear().mockResolvedValue();
  const moveOn = () => requestFromPage(page, 'PCStageSwitch', { stage: 'AFTER_CLASS_LIVE' });
  await moveOn();
  expect(entryHandle).toHaveBeenCalledTimes(1);
  page.window!.destroy();
  await moveOn();
  expect(entryHandle).toHaveBeenCalledTimes(1);
  await requestFromPage(page, 'EV2GoClassRoom', ['{}']);
  expect(entryHandle).toHaveBeenCalledTimes(2);
});

test('a page that frees the disk keeps the packages of its own class', async () => {
  new V2ActionManager(fakeShell.messages as never)._bootstrap();
  const removeSourceCache = vi.spyOn(sourceManager, 'removeSourceCache').mockResolvedValue();
  appState.setState(STATE.ROOM.GO_ROOM_OPTIONS, { liveRoomId: 7 });
  await requestFromPage(openPage(), 'EV2ExecuteMethod', { method: 'clearDiskCache' });
  expect(removeSourceCache).toHaveBeenCalledExactlyOnceWith(expect.arrayContaining([7]));
});

test('the "monitor" channel handles requests by name, and answers failures with an error record', async () => {
  const page = openPage();
  new V2ActionManager(fakeShell.messages as never)._bootstrap();
  const ask = (name: string, payload: string) => requestFromPage(page, 'monitor', { name, payload });
  expect(await ask('EV2ListenNetwork', '[]')).toEqual({
    type: 'error',
    errNo: 1,
    errMsg: '未知的 IPC 消息 EV2ListenNetwork',
    funcName: 'EV2ListenNetwork',
  });
  expect(await ask('EV2NodePlayerUbs', '{no json')).toMatchObject({ type: 'error', errNo: 1 });
  expect(await ask('EV2NodePlayerUbs', '[{"target":1}]')).toMatchObject({ type: 'success', errNo: 0 });
});

test('a class can add the same request as the last one, even if it opens before that has ended', () => {
  const manager = new V2ActionManager(fakeShell.messages as never);
  for (const room of [new MainWindow(), new MainWindow()]) {
    manager._setMainWindow(room);
    systemChannel.on('sum', () => 0);
  }
  manager._destroy();
});
