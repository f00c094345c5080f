import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { resetFakeShell } from '../../../test/support/fake-shell';
import { allBut, PlayedHost } from '../../../test/support/played-containers';
import { roomControllerEvent, signalEvent } from '../../base/events/event-bus';
import type {
  ClassSignal,
  ContainerPackage,
  LectureRoomConfig,
  LectureUpdateMessage,
} from '../../vocabulary';
import type { BusListener, MainWindow } from '../rooms/main-window';
import type { ResourceGate } from './class-containers';
import { ZozodAdContainerManager } from './container-manager';

vi.mock('../../shell', async () => (await import('../../../test/support/fake-shell')).fakeShell);
vi.mock('../../monitoring/reports/reports', () => ({
  signInstance: { signLogUpload: async () => {} },
  countDispatchLog: () => ({ start() {}, afterDispatch() {}, stop() {} }),
}));

/** Each package starts, changes, is reset, ends and is fed by its own five numbers, from 10 or 20 on. */
const PACKAGES = { courseContainer: { sourceType: 81, first: 10 }, CODE_114: { sourceType: 114, first: 20 } };
const [START, UPDATE, , CLOSE, NORMAL] = [0, 1, 2, 3, 4];

let folder: string;
let host: PlayedHost;
let manager: ZozodAdContainerManager;
let hearFromPage: BusListener;
let hearFromRoomPage: (message: LectureUpdateMessage) => void;
const gate = vi.fn<ResourceGate['handleTid']>();
const told = vi.fn();
const answered = vi.fn();
const raised = vi.fn();

function packagesOnDisk(): ContainerPackage[] {
  return Object.entries(PACKAGES).map(([containerName, { sourceType, first }]) => {
    const path = join(folder, containerName);
    const signalNo = [3, 1, 2, 4, 0].map((type, at) => ({ signo: first + at, type }));
    mkdirSync(path);
    writeFileSync(join(path, 'index.html'), '');
    writeFileSync(join(path, 'container-signal.json'), JSON.stringify({ signalNo }));
    return { path, containerName, sourceType, sourceTypeName: '', resourcePath: '' };
  });
}

const classroomWindow = () =>
  ({
    checkAlive: (name: string) => host.checkAlive(name),
    addBrowserView: (options: { name: string }) => void host.load(options),
    destroyBrowserView: ({ name }: { name: string }) => host.destroyBrowserView(name),
    onMainMessage: (listener: BusListener) => {
      hearFromPage = listener;
      return () => {};
    },
    send2RenderProcess: answered,
    browserViewManager: {
      setOpenD3D() {},
      setTopBrowserView: async (name: string) => raised(name),
      getBrowserViewPageContents: ({ name }: { name: string }) => host.views.get(name),
    },
  }) as unknown as MainWindow;

beforeEach(() => {
  vi.clearAllMocks();
  resetFakeShell();
  folder = mkdtempSync(join(tmpdir(), 'class-'));
  host = new PlayedHost();
  gate.mockResolvedValue(true);
  manager = new ZozodAdContainerManager({
    factsOfClass: () => ({
      uid: 1,
      appId: 2,
      appVersionCode: 3,
      appHost: 'https://velmora-class.example',
      place: { x: 0, y: 0 },
      common: { lessonId: 7 },
    }),
    storedD3DForAI: () => undefined,
    updates: {
      dispatchToRenderer: told,
      listenRendererAction: listener => {
        hearFromRoomPage = listener;
      },
    },
    makeGate: () => ({ handleTid: gate, reTryTid: async () => true }),
    containerFailed() {},
    periods: { beforeSignal() {}, afterSignal() {} },
    withoutExcluded: signals => signals,
  });
});
afterEach(() => {
  manager._stop();
  rmSync(folder, { recursive: true });
});

async function beginClass(changes: Partial<LectureRoomConfig> = {}): Promise<unknown> {
  const config = { containerConfig: packagesOnDisk(), isAI: false, ...changes } as LectureRoomConfig;
  manager._bootstrap(config, classroomWindow());
  const started = new Promise(resolve => manager.whenPermanentInitDone(resolve));
  manager._start();
  return started;
}
const question = (kind: number, data = {}): ClassSignal => ({ sig_no: String(20 + kind), data });
const teacherSends = (...signals: ClassSignal[]) => signalEvent.emit('SP_ON_MESSAGE', signals, 'NORMAL');
const toldPages = () => host.told.map(line => line.replace(/\(.*/s, ''));

test("the lesson's pages open with the class; a question opens, hears the teacher and closes by signal", async () => {
  expect(await beginClass()).toEqual({ 81: true });
  teacherSends(question(START, { interactId: 5 }), question(NORMAL), { sig_no: 99 }, question(CLOSE));
  await vi.waitFor(() => expect(toldPages()).toEqual(['BOOTSTRAP', 'BOOTSTRAP', 'receiveSignal', 'DESTROY']));
  expect(host.scripts[1]).toContain('"interactId":5');
  expect(host.scripts[1]).toContain('"lessonId":7');
  expect([...host.views.keys()]).toEqual(['courseContainer']);
});

test('a recorded question that comes before its container is there opens then', async () => {
  const begun = beginClass();
  teacherSends(question(START, { interactId: 5 }));
  await begun;
  await vi.waitFor(() => expect(toldPages()).toEqual(['BOOTSTRAP', 'BOOTSTRAP']));
  expect(host.scripts[1]).toContain('"interactId":5');
});

test('a signal whose package does not come is held, and the next one goes on', async () => {
  await beginClass();
  gate.mockResolvedValueOnce(false);
  teacherSends(question(START, { tid: 5 }), question(START, { tid: 6 }));
  await vi.waitFor(() => expect(toldPages()).toEqual(['BOOTSTRAP', 'BOOTSTRAP']));
  expect(host.scripts[1]).toContain('"tid":6');
});

test.each([
  ['comes', true],
  ['fails, and comes at the second try', false],
])('a question that was closed before its package %s does not open any more', async (_what, hasCome) => {
  await beginClass();
  let packageComes = (_: boolean) => {};
  gate.mockReturnValueOnce(
    new Promise(resolve => {
      packageComes = resolve;
    }),
  );
  teacherSends(question(START, { tid: 5 }));
  teacherSends(question(CLOSE));
  await vi.waitFor(() => expect(gate).toHaveBeenCalledTimes(2));
  packageComes(hasCome);
  await new Promise(setImmediate);
  hearFromRoomPage({ event: 'RETRY_TID_RESOURCE_INTERCEPT', data: { tid: 5 } });
  await new Promise(setImmediate);
  teacherSends(question(START, { tid: 6 }));
  await vi.waitFor(() => expect(toldPages()).toEqual(['BOOTSTRAP', 'BOOTSTRAP']));
  expect(host.scripts[1]).toContain('"tid":6');
});

test('a question whose package comes at the second try opens then', async () => {
  await beginClass();
  gate.mockResolvedValueOnce(false);
  teacherSends(question(START, { tid: 5 }));
  await vi.waitFor(() => expect(gate).toHaveBeenCalledOnce());
  await new Promise(setImmediate);
  hearFromRoomPage({ event: 'RETRY_TID_RESOURCE_INTERCEPT', data: { tid: 5 } });
  await vi.waitFor(() => expect(toldPages()).toEqual(['BOOTSTRAP', 'BOOTSTRAP']));
});

test('a container that fails for good is reported to the room page', async () => {
  await beginClass();
  teacherSends(question(START));
  await vi.waitFor(() => expect(host.views.size).toBe(2));
  host.views.get('CODE_114')!.emit('process-gone', { reason: 'crashed' });
  teacherSends(question(UPDATE));
  await vi.waitFor(() => expect(told).toHaveBeenCalled());
  expect(told.mock.calls[0]![0]).toMatchObject({
    event: 'CONTAINER_TIMEOUT',
    data: { name: 'CODE_114', task: 'UPDATE', timeout: false },
  });
});

test.each([
  ['reset', 'courseContainer', 0, '', ['BOOTSTRAP', 'RESET']],
  ['destroy', 'courseContainer', 1, '', ['BOOTSTRAP', 'DESTROY']],
  ['reset what is not there', 'nobody', 0, '目标容器不存在', ['BOOTSTRAP']],
])('a page asks to %s', async (_what, name, type, errstr, expected) => {
  await beginClass();
  await hearFromPage(
    'ContainerManagerEnsureClose',
    { cbKey: 3, data: { name, type } },
    {
      sourceID: 8,
      sourceContainer: 'browserView',
    },
  );
  const answer = { cbKey: 3, type: 'close', errno: errstr ? 1 : 0, errstr, data: '' };
  expect(answered).toHaveBeenCalledWith('ContainerManagerReturn', answer, { targetId: 8 });
  expect(toldPages()).toEqual(expected);
});

test('a question whose page dies comes back once, and not again when it dies of that', async () => {
  await beginClass();
  teacherSends(question(START, { interactId: 5 }));
  const opened = () => host.scripts.filter(script => script.includes('"interactId":5')).length;
  const die = () => {
    host.views.get('CODE_114')!.emit('process-gone', { reason: 'crashed' });
    roomControllerEvent.emit('render-process-gone', { name: 'CODE_114' });
  };
  await vi.waitFor(() => expect(opened()).toBe(1));
  await new Promise(setImmediate);
  die();
  await vi.waitFor(() => expect(opened()).toBe(2));
  await new Promise(setImmediate);
  die();
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(opened()).toBe(2);
});

test('a question that the room page has closed does not come back when its page dies', async () => {
  await beginClass();
  teacherSends(question(START));
  await vi.waitFor(() => expect(toldPages()).toEqual(['BOOTSTRAP', 'BOOTSTRAP']));
  const request = { cbKey: 3, data: { name: 'CODE_114', type: 0 } };
  await hearFromPage('ContainerManagerEnsureClose', request, { sourceID: 8, sourceContainer: 'browserView' });
  roomControllerEvent.emit('render-process-gone', { name: 'CODE_114' });
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(toldPages()).toEqual(['BOOTSTRAP', 'BOOTSTRAP', 'RESET']);
});

test('in an AI class the player opens questions, and signals of the line open none', async () => {
  host.behaviour = allBut();
  const ready = beginClass({ isAI: true });
  const played = manager._handleAIAction(question(START, { interactId: 5 }));
  await ready;
  teacherSends(question(START, { interactId: 6 }));
  await played;
  expect(toldPages()).toEqual(['BOOTSTRAP', 'BOOTSTRAP']);
  expect(host.scripts[1]).toContain('"interactId":5');
});

test('a class that has ended hears no signals any more, and leaves no page waiting', async () => {
  await beginClass();
  manager._stop();
  teacherSends(question(START));
  await new Promise(resolve => setTimeout(resolve, 30));
  expect(toldPages()).toEqual(['BOOTSTRAP']);
  const request = { cbKey: 4, data: { name: 'CODE_114', type: 1 } };
  await hearFromPage('ContainerManagerEnsureClose', request, { sourceID: 8, sourceContainer: 'browserView' });
  const answer = { cbKey: 4, type: 'close', errno: 1, errstr: '目标容器不存在', data: '' };
  expect(answered).toHaveBeenCalledWith('ContainerManagerReturn', answer, { targetId: 8 });
});
