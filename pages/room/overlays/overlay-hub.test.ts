import { beforeEach, expect, test, vi } from 'vitest';
import type { RoomHost } from '../kernel/host';

// The module reads the page's globals when it is imported, so they are stubbed before.
await vi.hoisted(async () => (await import('../../../test/support/page-globals')).stubPage());
const { CommonUIHub } = await import('./overlay-hub');

const BOUNDING = { x: 0, y: 0, width: 1070, height: 680 };
type Listener = (data: unknown, source: { sourceID: number }) => void;

/** A window that keeps views by name, as the client does: a second one of a name is refused. */
function createFakeHost({ refusalCount = 0, versionCode = 1 } = {}) {
  const views = new Map<string, number>();
  const listeners = new Map<string, Listener>();
  const calls: string[] = [];
  let lastId = 20;
  const bvManager = {
    async createBrowserView({ name, url, bounding }: { name: string; url: string; bounding: object }) {
      calls.push(`create ${name}`);
      if (refusalCount-- > 0 || views.has(name)) return { errNo: 1, errMsg: 'refused' };
      views.set(name, ++lastId);
      return { errNo: 0, data: { id: lastId, name, url, bounding } };
    },
    async destroyBrowserView({ name }: { name: string }) {
      views.delete(name);
      return { errNo: 0 };
    },
    async executeJavaScript({ name, code }: { name: string; code: string }) {
      calls.push(`inject ${name}${code.includes('"__reset":true') ? ' anew' : ''}`);
      return { errNo: 0 };
    },
    hasBrowserView: async ({ name }: { name: string }) => views.has(name),
    getBrowserViewInfo: async ({ name }: { name: string }) => ({
      errNo: 0,
      data: views.has(name) ? { id: views.get(name), url: 'page', type: 'UIBV' } : null,
    }),
    setDefaultSizeBrowserView: async ({ name }: { name: string }) => {
      calls.push(`show ${name}`);
      return { errNo: 0 };
    },
    setMiniSizeBrowserView: async ({ name }: { name: string }) => {
      calls.push(`shrink ${name}`);
      return { errNo: 0 };
    },
  };
  const host = {
    bvManager,
    invokeMethod: {
      executeMethod: async () => [
        { sourceTypeName: 'COMMON_UI_MIX_ROOM', path: 'vedozeroz://static/ui', localPath: '/ui' },
      ],
      fileReader: async () => ({ content: JSON.stringify({ BigSkill: { versionCode } }) }),
    },
    invokeEmitOn: {
      on: (name: string, listener: Listener) => void listeners.set(name, listener),
      emit: (name: string) => void calls.push(`emit ${name}`),
    },
  } as unknown as RoomHost;
  const sendEvent = (eventName: string, data: object, sourceID = lastId) =>
    listeners.get(eventName)!(data, { sourceID });
  return { host, views, calls, sendEvent };
}

const idGetters = { getLessonId: () => 1, getCourseId: () => 2, getUid: () => 3 };
const classData = {
  ...idGetters,
  ...{ getEnterRoomConfig: () => ({ pageConfig: { commonUi: 'https://online/common-ui.html' } }) },
};
const createRequest = (name: string) => ({ name, params: {}, bounding: BOUNDING });
const settle = () => new Promise(resolve => setTimeout(resolve, 5));

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
});

test('an overlay that closes ends its own view, and only the page in that view can close it', async () => {
  const { host, views, sendEvent } = createFakeHost();
  const hub = new CommonUIHub(host, classData);
  await hub.instance(createRequest('bigSkill_1'), 'BigSkill');
  await settle();
  sendEvent('onCloseClick', { type: 'BigSkill', componentName: 'bigSkill_1' }, 3);
  expect([...views.keys()]).toEqual(['bigSkill_1']);
  sendEvent('onCloseClick', { type: 'BigSkill', componentName: 'bigSkill_1' });
  await settle();
  expect(views.size).toBe(0);
});

test('an overlay that is closed before its view is there leaves no view behind', async () => {
  const { host, views } = createFakeHost();
  const { createBrowserView } = host.bvManager;
  host.bvManager.createBrowserView = async view => {
    await new Promise(setImmediate);
    return createBrowserView(view);
  };
  const view = await new CommonUIHub(host, classData).instance(createRequest('bigSkill_2'), 'BigSkill');
  await view!.destroy();
  await settle();
  expect(views.size).toBe(0);
});

test('an overlay whose parameters cannot be serialised removes its view again', async () => {
  const { host, views } = createFakeHost();
  const params: Record<string, unknown> = {};
  params.itself = params;
  await new CommonUIHub(host, classData).instance(
    { ...createRequest('feedback_1'), params },
    'EnhancedFeedback',
  );
  await settle();
  expect(views.size).toBe(0);
});

test('a view that the client refuses to create is requested six times at most', async () => {
  const { host, calls } = createFakeHost({ refusalCount: 99 });
  await new CommonUIHub(host, classData).instance(createRequest('toast_1'), 'Toast');
  await settle();
  expect(calls.filter(call => call === 'create toast_1')).toHaveLength(6);
});

test('the energy board keeps its view: shown again, shrunk when closed, taken over after a reload', async () => {
  const { host, calls, sendEvent } = createFakeHost();
  const name = 'COMMON_UI_RESIDENT_SINGLE_EnergyShow';
  const hub = new CommonUIHub(host, classData);
  await hub.instance(createRequest('energyShow_1'), 'EnergyShow');
  await settle();
  sendEvent('onCloseClick', { type: 'EnergyShow' });
  await hub.instance(createRequest('energyShow_2'), 'EnergyShow');
  // The board before reports its end only now.
  sendEvent('onCloseClick', { type: 'EnergyShow', componentName: 'energyShow_1' });
  await settle();
  expect(calls).toEqual([
    `create ${name}`,
    `inject ${name}`,
    'emit commonUIClose',
    `shrink ${name}`,
    `inject ${name}`,
    `show ${name}`,
  ]);

  calls.length = 0;
  await new CommonUIHub(host, classData).instance(createRequest('energyShow_3'), 'EnergyShow');
  await settle();
  expect(calls).toEqual([`create ${name}`, `show ${name}`, `inject ${name} anew`]);
});

test('where the view of an energy board ends with it, the next board takes its place', async () => {
  const { host, views } = createFakeHost();
  const hub = new CommonUIHub(host, classData, { EnergyShow: { prop: 'TransientSingle' } });
  for (const name of ['energyShow_1', 'energyShow_2']) {
    await hub.energyShow(createRequest(name));
    await settle();
  }
  expect([...views.keys()]).toEqual(['energyShow_2']);
});

test('the page that has opened the first energy board hears of the end of all later ones, too', async () => {
  const { host, sendEvent } = createFakeHost();
  const hub = new CommonUIHub(host, classData);
  const onCloseClick = vi.fn();
  await hub.instance({ ...createRequest('energyShow_1'), eventRules: { onCloseClick } }, 'EnergyShow');
  await settle();
  await hub.instance(createRequest('energyShow_2'), 'EnergyShow');
  sendEvent('onCloseClick', { type: 'EnergyShow', componentName: 'energyShow_2' });
  expect(onCloseClick).toHaveBeenCalledOnce();
});

test('of two energy boards that come at once, the later one is shown, also after a reload', async () => {
  const { host } = createFakeHost();
  const { fileReader } = host.invokeMethod;
  const injectCode = vi.spyOn(host.bvManager, 'executeJavaScript');
  for (const pageName of ['first', 'reloaded']) {
    vi.spyOn(host.invokeMethod, 'fileReader').mockImplementationOnce(async (...file) => {
      await settle();
      return fileReader(...file);
    });
    const hub = new CommonUIHub(host, classData);
    const names = [`${pageName}_1`, `${pageName}_2`];
    await Promise.all(names.map(name => hub.instance(createRequest(name), 'EnergyShow')));
    await settle();
    expect(injectCode.mock.lastCall![0].code).toContain(`${pageName}_2`);
  }
});

test.each([
  [1, 'vedozeroz://static/ui/common-ui.html'],
  [0, 'http://127.0.0.1/common-ui.html'],
])('with version %i of the shipped page, overlays come from %s', async (versionCode, address) => {
  const { host } = createFakeHost({ versionCode });
  expect(await new CommonUIHub(host, classData).getUIUrl('BigSkill')).toBe(address);
});

test.each([
  ['{x', {}, 'vedozeroz://static/ui/common-ui.html'],
  ['null', {}, 'vedozeroz://static/ui/common-ui.html'],
  ['{x', { commonUi: 'https://online/common-ui.html' }, 'https://online/common-ui.html'],
])(
  'with the versions %j and the online pages %j overlays come from %s',
  async (content, pageConfig, address) => {
    const originalNavigator = globalThis.navigator;
    vi.stubGlobal('navigator', { userAgent: 'of a page that the client does not serve' });
    const { host } = createFakeHost();
    host.invokeMethod.fileReader = async () => ({ content });
    expect(
      await new CommonUIHub(host, { ...idGetters, getEnterRoomConfig: () => ({ pageConfig }) }).getUIUrl(
        'BigSkill',
      ),
    ).toBe(address);
    vi.stubGlobal('navigator', originalNavigator);
  },
);

test('a view of the lesson that has the name of an overlay is left alone', async () => {
  const { host, calls } = createFakeHost({ refusalCount: 99 });
  const courseAnswer = { errNo: 0, data: { id: 5, type: 'courseContainer', url: 'course' } };
  host.bvManager.getBrowserViewInfo = async () => courseAnswer as never;
  await new CommonUIHub(host, classData).instance(createRequest('courseContainer'), 'Dialog');
  await settle();
  expect(calls.filter(call => !call.startsWith('create'))).toEqual([]);
});
