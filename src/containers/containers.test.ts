import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { FakePage, resetFakeShell } from '../../test/support/fake-shell';
import { finishHook, finishHooksExcept, PlayedHost } from '../../test/support/played-containers';
import type { DispatchCounters } from '../monitoring/reports/reports';
import { ContainerSignalType, type Hooks } from '../vocabulary';
import type { Container } from './container';
import { CONTAINER_TIMEOUT_TIME, type ContainerConfig } from './container-config';
import { ContainerDispatcher } from './container-dispatcher';
import { ContainerRegister } from './container-register';

vi.mock('../monitoring/reports/reports', () => ({ signInstance: { signLogUpload: async () => {} } }));

/** Signals of the package below: 1 starts it, 2 changes it, 3 resets it, 4 ends it, 5 is for its page. */
const INDEX = {
  signalNo: [3, 1, 2, 4, 0].map((type, index) => ({ signo: String(index + 1), type: String(type) })),
};

let folder: string;
let host: PlayedHost;
let register: ContainerRegister;
let dispatcher: ContainerDispatcher;

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  resetFakeShell();
  folder = mkdtempSync(join(tmpdir(), 'courseware-'));
  writeFileSync(join(folder, 'index.html'), '');
  writeFileSync(join(folder, 'container-signal.json'), JSON.stringify(INDEX));
  host = new PlayedHost();
  register = new ContainerRegister();
  await register.registerContainerConfig([packageNamed('course', folder)]);
  dispatcher = new ContainerDispatcher();
  dispatcher._bootstrap(register);
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

function packageNamed(containerName: string, rootPath: string): ContainerConfig {
  const location = { x: 0, y: 0, width: 0, height: 0 };
  return { containerName, sourceType: 81, rootPath, location, hostWindow: host };
}
const course = (): Container => register.queryContainerByName('course')!;
const signals = (...numbers: number[]) => numbers.map(sig_no => ({ sig_no, data: {} }));

/** Dispatches and lets as much time pass as the dispatch needs; returns how long that was. */
async function dispatch(...numbers: number[]): Promise<number> {
  return runToEnd(dispatcher._handleSignalDispatch(signals(...numbers)));
}

async function runToEnd(work: Promise<unknown>): Promise<number> {
  let isDone = false;
  const whenDone = work.then(() => {
    isDone = true;
  });
  const pageCount = host.pages.length;
  const deadline = performance.now() + 1000;
  let waitedMs = 0;
  while (!isDone) {
    // Finding a package on the disk takes real time, which must not run against the limits.
    await new Promise(resolve => setImmediate(resolve));
    const mayBeReadingDisk = host.views.size === 0 || (waitedMs === 0 && host.pages.length === pageCount);
    if (mayBeReadingDisk && performance.now() < deadline) continue;
    await vi.advanceTimersByTimeAsync(500);
    waitedMs += 500;
  }
  await whenDone;
  return waitedMs;
}

test('a pending recover() rejects when the container is destroyed', async () => {
  await dispatch(1);
  const failure = expect(course().recover(signals(5))).rejects.toThrow('容器实例不存在');
  await dispatch(4);
  await failure;
});

test('recover() resolves when the page of the container reports its end, not when another page does', async () => {
  await dispatch(1);
  const onEnded = vi.fn();
  const recovery = course().recover(signals(5)).then(onEnded);
  dispatcher._dispatchRecoverFinished(new FakePage('view', {}));
  await vi.advanceTimersByTimeAsync(0);
  expect(onEnded).not.toHaveBeenCalled();
  dispatcher._dispatchRecoverFinished(host.pages[0]!);
  await recovery;
  expect(host.received.at(-1)).toContain('signalRecover([{"sig_no":5');
});

test('signals for recover() that come before the start reach the page ahead of all others', async () => {
  const container = course();
  await container.recover([{ n: 1 }]);
  const whenStarted = container.start({});
  container.receiveSignal([{ n: 2 }]);
  await whenStarted;
  expect(host.received).toEqual(['BOOTSTRAP', 'signalRecover([{"n":1}])', 'receiveSignal([{"n":2}])']);
});

test('a signal that can be neither handled nor logged does not keep later ones from their containers', async () => {
  const sig_uid = { toString: 0 } as never;
  await runToEnd(dispatcher._handleSignalDispatch([{ sig_no: 99, sig_uid }, ...signals(1)]));
  await dispatch(5);
  expect(host.received).toHaveLength(2);
});

test('a container is started, fed, changed, reset and ended by its signals, in order', async () => {
  await dispatch(1, 5, 2, 3, 5, 4);
  expect(host.received.map(line => line.replace(/\(.*/s, ''))).toEqual([
    'BOOTSTRAP',
    'receiveSignal',
    'UPDATE',
    'RESET',
    'receiveSignal',
    'DESTROY',
  ]);
  expect(host.views.size).toBe(0);
  expect(course().state).toBe('DESTROYED');
});

test('an update that arrives while the container loads is applied after its start', async () => {
  host.onHook = finishHooksExcept('LOAD');
  const batches = [1, 2].map(number => dispatcher._handleSignalDispatch(signals(number)));
  await vi.waitFor(() => expect(host.pages).toHaveLength(1));
  finishHook(host.pages[0]!, 'LOAD');
  await runToEnd(Promise.all(batches));
  expect(host.received).toEqual(['BOOTSTRAP', 'UPDATE']);
});

test('an activity that is started and closed while the last one is still being destroyed does not open', async () => {
  host.onHook = finishHooksExcept('DESTROY');
  const firstBatch = dispatcher._handleSignalDispatch(signals(1, 4, 1));
  await vi.waitFor(() => expect(host.received).toContain('DESTROY'));
  host.onHook = finishHook;
  const secondBatch = dispatcher._handleSignalDispatch(signals(4));
  finishHook(host.pages[0]!, 'DESTROY');
  await runToEnd(Promise.all([firstBatch, secondBatch]));
  expect(host.received).toEqual(['BOOTSTRAP', 'DESTROY']);
});

test('signals for a container that is starting are delivered together when it is active', async () => {
  const container = course();
  host.onHook = finishHooksExcept('BOOTSTRAP');
  const whenStarted = container.start({ params: { uid: 1 } });
  container.receiveSignal([{ n: 1 }]);
  await vi.waitFor(() => expect(container.state).toBe('BOOTSTRAPPING'));
  container.receiveSignal([{ n: 2 }]);
  finishHook(host.pages[0]!, 'BOOTSTRAP');
  expect(await whenStarted).toBe('BOOTSTRAP');
  expect(host.received).toEqual(['BOOTSTRAP', 'receiveSignal([{"n":1},{"n":2}])']);
});

test('signals that still wait when their container is reset are dropped', async () => {
  const container = course();
  host.onHook = finishHooksExcept('LOAD');
  const whenStarted = container.start({});
  await vi.waitFor(() => expect(host.pages).toHaveLength(1));
  container.receiveSignal([{ n: 1 }]);
  const whenReset = container.resetAsync();
  container.receiveSignal([{ n: 2 }]);
  finishHook(host.pages[0]!, 'LOAD');
  await Promise.all([whenStarted, whenReset]);
  await container.pauseAsync();
  container.receiveSignal([{ n: 3 }]);
  await container.resetAsync();
  await container.resumeAsync();
  expect(host.received).toEqual([
    'BOOTSTRAP',
    'RESET',
    'receiveSignal([{"n":2}])',
    'PAUSE',
    'RESET',
    'RESUME',
  ]);
});

test.each<[string, Hooks[], number[]]>([
  ['never loads', ['LOAD'], [1]],
  ['hangs in BOOTSTRAP', ['BOOTSTRAP'], [1]],
  ['hangs in DESTROY', ['DESTROY'], [1, 4]],
])(
  'a container that %s is removed after the time limit, and can be started again',
  async (_what, silentHooks, numbers) => {
    host.onHook = finishHooksExcept(...silentHooks);
    const waitedMs = await dispatch(...numbers);
    expect(waitedMs).toBeLessThanOrEqual(CONTAINER_TIMEOUT_TIME + 1000);
    expect(host.views.size).toBe(0);
    host.onHook = finishHook;
    host.received.length = 0;
    await dispatch(1, 5);
    expect(host.received.map(line => line.replace(/\(.*/s, ''))).toEqual(['BOOTSTRAP', 'receiveSignal']);
  },
);

test('a signal that closes a container which hangs while loading takes 2.5 seconds at most', async () => {
  host.onHook = finishHooksExcept('LOAD');
  const whenStarted = dispatcher._handleSignalDispatch(signals(1));
  await vi.waitFor(() => expect(host.pages).toHaveLength(1));
  expect(await dispatch(4)).toBeLessThanOrEqual(2500);
  expect(host.views.size).toBe(0);
  await runToEnd(whenStarted);
});

test('a container page that reloads itself gets its start and its last update again', async () => {
  await dispatch(1, 2);
  finishHook(host.pages[0]!, 'LOAD');
  await vi.waitFor(() => expect(host.received).toEqual(['BOOTSTRAP', 'UPDATE', 'BOOTSTRAP', 'UPDATE']));
});

test('an update whose page dies is not sent to a page that has not loaded yet', async () => {
  dispatcher = new ContainerDispatcher({ retries: 3 });
  dispatcher._bootstrap(register);
  await dispatch(1);
  host.onHook = (page, hook) => {
    const isFirst = page === host.pages[0];
    if (isFirst) page.emit('process-gone', { reason: 'crashed' });
    else if (hook !== 'LOAD' || page !== host.pages[1]) finishHook(page, hook);
  };
  await dispatch(2);
  expect(host.pages).toHaveLength(3);
  expect(host.received).toEqual(['BOOTSTRAP', 'UPDATE', 'BOOTSTRAP', 'UPDATE']);
});

test('the next page is not kept waiting by further tries of one that never reports', async () => {
  dispatcher = new ContainerDispatcher({ retries: 3 });
  dispatcher._bootstrap(register);
  await dispatch(1);
  host.onHook = (page, hook) => host.scripts.at(-1)!.includes('broken') || finishHook(page, hook);
  const turns = ['broken', 'next'].map(page =>
    dispatcher._handleSignalDispatch([{ sig_no: 2, data: { page } }]),
  );
  await runToEnd(Promise.all(turns));
  expect(host.received).toEqual(['BOOTSTRAP', 'UPDATE', 'UPDATE']);
});

test('signals for a crashed container do not wait for a time limit', async () => {
  host.onHook = (page, hook) => {
    if (hook === 'UPDATE') page.emit('process-gone', { reason: 'crashed' });
    else finishHook(page, hook);
  };
  expect(await dispatch(1, 2, 2, 3, 4)).toBeLessThan(CONTAINER_TIMEOUT_TIME);
  expect(host.views.size).toBe(0);
  expect(host.received).toEqual(['BOOTSTRAP', 'UPDATE']);
});

describe('a start that fails is tried again', () => {
  const counted: unknown[] = [];
  const failedTasks: unknown[] = [];
  const startDispatcher = (restartsCourse = false) => {
    const counters = { start() {}, stop() {}, afterDispatch: (...facts: unknown[]) => counted.push(facts) };
    dispatcher = new ContainerDispatcher({
      retries: 3,
      restartsCourse,
      createCounters: () => counters as unknown as DispatchCounters,
    });
    dispatcher._bootstrap(register);
    dispatcher._registerContainerHook({ errorSignalHandled: failure => failedTasks.push(failure.task) });
  };
  /** Makes the page crash in the given hook, the given number of times. */
  const crashIn = (hook: Hooks, times: number) => {
    let crashesLeft = times;
    host.onHook = (page, currentHook) => {
      if (currentHook !== hook) return finishHook(page, currentHook);
      crashesLeft -= 1;
      if (crashesLeft < 0) finishHook(page, currentHook);
      // Emitted later, because the container listens to a page only after the host has handed it over.
      else setImmediate(() => page.emit('process-gone', { reason: 'crashed' }));
    };
  };
  beforeEach(() => {
    // Each attempt reads its package from the disk, which takes real time, and no test here waits for a timeout.
    vi.useRealTimers();
    counted.length = 0;
    failedTasks.length = 0;
  });

  test.each<[Hooks, number, boolean, number, Hooks[]]>([
    ['BOOTSTRAP', 3, true, 3, []],
    ['BOOTSTRAP', 4, false, 3, ['BOOTSTRAP']],
    ['LOAD', 3, true, 3, []],
    ['LOAD', 4, false, 3, ['LOAD']],
  ])(
    '%s fails %i times: success is %s after %i retries',
    async (hook, times, isHandled, retries, reportedHooks) => {
      startDispatcher();
      crashIn(hook, times);
      await dispatcher._handleSignalDispatch(signals(1));
      expect(counted).toEqual([
        [expect.objectContaining({ consumeResult: isHandled }), { retryCount: retries }],
      ]);
      expect(failedTasks).toEqual(reportedHooks);
    },
  );

  test('each new page is announced, also one that replaces a page which has died after its own reload', async () => {
    const announced: unknown[] = [];
    startDispatcher();
    dispatcher._registerContainerHook({
      afterSignalHandled: ({ container }) => announced.push(container?.viewInstanceID),
    });
    await dispatcher._handleSignalDispatch(signals(1));
    crashIn('BOOTSTRAP', 1);
    finishHook(host.pages[0]!, 'LOAD');
    await vi.waitFor(() => expect(announced).toHaveLength(2));
    expect(announced).toEqual(host.pages.map(({ id }) => id));
  });

  test('a failed update of the course container is sent again with its data after a restart', async () => {
    await register.registerContainerConfig([packageNamed('courseContainer', folder)]);
    startDispatcher(true);
    await dispatcher._handleSignalDispatch(signals(1));
    crashIn('UPDATE', 1);
    const command = { containerName: 'courseContainer', data: { page: 3 } };
    await dispatcher._handleCommandDispatch(ContainerSignalType.Update, command);
    expect(host.received).toEqual(['BOOTSTRAP', 'UPDATE', 'BOOTSTRAP', 'UPDATE']);
    expect(host.scripts.at(-1)).toContain('"page":3');
  });

  test('the course container is started again by the next update if a page has closed its view', async () => {
    await register.registerContainerConfig([packageNamed('courseContainer', folder)]);
    startDispatcher();
    await dispatcher._handleSignalDispatch(signals(1));
    await host.destroyBrowserView('courseContainer');
    await dispatcher._handleSignalDispatch(signals(2));
    expect([...host.views.keys()]).toEqual(['courseContainer']);
    expect(host.received).toEqual(['BOOTSTRAP', 'BOOTSTRAP', 'UPDATE']);
  });
});

test('a container page that reports each hook twice is started only once', async () => {
  host.onHook = (page, hook) => {
    if (hook === 'BOOTSTRAP') finishHook(page, 'LOAD');
    finishHook(page, hook);
    finishHook(page, hook);
  };
  await dispatch(1, 5, 4);
  expect(host.received.map(line => line.replace(/\(.*/s, ''))).toEqual([
    'BOOTSTRAP',
    'receiveSignal',
    'DESTROY',
  ]);
  expect(host.views.size).toBe(0);
});

test('a page that the student reloads while it starts gets its parameters again', async () => {
  let isReloaded = false;
  host.onHook = (page, hook) => {
    if (hook !== 'BOOTSTRAP' || isReloaded) return finishHook(page, hook);
    isReloaded = true;
    // The page has run the script by then.
    setImmediate(() => {
      page.emit('did-navigate', page.url);
      finishHook(page, 'LOAD');
    });
  };
  await dispatch(1);
  expect(host.received).toEqual(['BOOTSTRAP', 'BOOTSTRAP']);
});

test('a page that reloads before the script of its start has reached it gets its parameters once', async () => {
  let isReloaded = false;
  host.onHook = (page, hook) => {
    if (hook === 'BOOTSTRAP' && !isReloaded) {
      isReloaded = true;
      page.emit('did-navigate', page.url);
      finishHook(page, 'LOAD');
    }
    finishHook(page, hook);
  };
  await dispatch(1);
  expect(host.received).toEqual(['BOOTSTRAP']);
});

test('a package without its entry page fails at once, and the next signal is served', async () => {
  const emptyFolder = join(folder, 'empty');
  mkdirSync(emptyFolder);
  writeFileSync(join(emptyFolder, 'container-signal.json'), '{"signalNo":[{"signo":9,"type":3}]}');
  await register.registerContainerConfig([packageNamed('empty', emptyFolder)]);
  await dispatch(9, 1);
  expect([...host.views.keys()]).toEqual(['course']);
  await expect(register.queryContainerByName('empty')!.start({})).rejects.toMatchObject({
    name: 'empty',
    task: 'LOAD',
    timeout: false,
    message: expect.stringContaining('entry is not exist'),
  });
});

test('a package with a damaged signal index gets no signals, and the next package is still registered', async () => {
  const damaged = join(folder, 'damaged');
  const huge = join(folder, 'huge');
  for (const path of [damaged, huge]) mkdirSync(path);
  writeFileSync(join(damaged, 'container-signal.json'), '{"signalNo":[null]}');
  writeFileSync(join(huge, 'container-signal.json'), '{"signalNo":[]}'.padEnd(2_000_000));
  const packages = { damaged, huge, next: folder };
  await register.registerContainerConfig(
    Object.entries(packages).map(([name, path]) => packageNamed(name, path)),
  );
  expect(register.containerList.map(({ containerName }) => containerName)).toEqual([
    'course',
    'damaged',
    'next',
  ]);
  expect(register.hasRegistered('damaged')).toBe(false);
});

test('a restart replaces the view of a container, and reports of the old page are ignored', async () => {
  const container = course();
  await container.start({ params: { n: 1 } });
  const firstPage = host.pages[0]!;
  await container.restart({ params: { n: 2 } });
  expect([...host.views.values()]).toEqual([host.pages[1]]);
  finishHook(firstPage, 'DESTROY');
  expect(container.state).toBe('ACTIVE');
});

test('two starts at the same time open one view, and both callers get the result', async () => {
  const container = course();
  const starts = [container.start({ params: { n: 1 } }), container.start({ params: { n: 2 } })];
  expect(await Promise.all(starts)).toEqual(['BOOTSTRAP', 'BOOTSTRAP']);
  expect(host.received.filter(line => line === 'BOOTSTRAP')).toHaveLength(1);
  expect([...host.views.values()]).toEqual(host.pages);
});

test('a signal that beforeSignalHandled does not pass on is not handled', async () => {
  const handledSignals: unknown[] = [];
  dispatcher._registerContainerHook({
    beforeSignalHandled: ({ signal }, next) => {
      if (signal.sig_no !== 5) next();
      return true;
    },
    afterSignalHandled: ({ signal, consumeResult }) => handledSignals.push([signal.sig_no, consumeResult]),
  });
  await dispatch(1, 5, 777, 4);
  expect(handledSignals).toEqual([
    [1, true],
    [4, true],
  ]);
  expect(host.received).toEqual(['BOOTSTRAP', 'DESTROY']);
});

test('a permanent container that fails to load is tried again before its status is reported', async () => {
  const missingPackage = { ...packageNamed('missing', folder), sourceType: 5 };
  vi.spyOn(host, 'load').mockRejectedValueOnce(new Error('no room'));
  expect(await dispatcher._initPermanentContainer([packageNamed('course', folder), missingPackage])).toEqual([
    { sourceType: 5, status: false },
    { sourceType: 81, status: true },
  ]);
});

test.each(['LOAD', 'BOOTSTRAP'])('a page that needs too long for %s opens at the second try', async slow => {
  host.onHook = (page, hook) => {
    setTimeout(() => finishHook(page, hook), hook === slow ? 1.5 * CONTAINER_TIMEOUT_TIME : 0);
  };
  await runToEnd(dispatcher._initPermanentContainer([packageNamed('course', folder)]));
  expect(course().active).toBe(true);
  expect(host.pages).toHaveLength(2);
});

test('the index tells which signal closes another, and the last registered package owns a signal number', async () => {
  expect(register.queryContainerCloseSignal(1)).toMatchObject({ closeSignalNo: 4, closeSignalType: 4 });
  expect(register.queryContainerCloseSignal(2)).toMatchObject({ closeSignalNo: 3, closeSignalType: 2 });
  expect(register.queryContainerCloseSignal(99)).toBeUndefined();
  await register.registerContainerConfig([packageNamed('other', folder)]);
  expect(register.queryConfigBySignalNo({ sig_no: '1' }).conf?.containerName).toBe('other');
  expect(register.unRegisterContainer('other')).toBe(true);
  expect(register.unRegisterContainer('other')).toBe(false);
});
