import { expect, test, vi } from 'vitest';
import { BridgeBrowserView } from './browser-view';
import { createJSBridage, type HostPage, type HostV2 } from './host-objects';

const createHost = (parts: object) => parts as HostV2;
const bounding = { x: -5, y: 0, width: 10, height: 10 };

function createView(answer: object) {
  const update = vi.fn(async (_request: unknown) => ({ errNo: 0 }));
  const bvManager = { createBrowserView: async () => answer, updateBrowserView: update };
  return { view: new BridgeBrowserView({ name: 'a', url: 'b' }, createHost({ bvManager })), update };
}

test('a frame uses the host objects and the event bus of the page around it', () => {
  const bus = { on: vi.fn(), emit: vi.fn() };
  const parentPage = {
    EV2Client: createHost({ invokeEmitOn: bus, __apiVersion__: '2.6' }),
  } as unknown as HostPage;
  const { apiV2 } = createJSBridage({ parent: parentPage });
  apiV2!.invokeEmitOn.emit('ask', 1, 'room');
  expect(apiV2!.__apiVersion__).toBe('2.6');
  expect(bus.emit).toHaveBeenCalledExactlyOnceWith('ask', 1, 'room');
});

test('a frame that may not access the page around it uses its own host objects', () => {
  const ownHost = createHost({});
  const foreignPage = new Proxy({} as HostPage, {
    get() {
      throw new Error('another origin');
    },
  });
  expect(createJSBridage({ parent: foreignPage, EV2Client: ownHost }).apiV2).toBe(ownHost);
});

test("a view's address changes only after the host has answered, and half pixels are never sent", async () => {
  const { view, update } = createView({ errNo: 0, data: { id: 3, name: 'a', url: 'b', bounding } });
  await vi.waitFor(() => expect(view.status).toBe('Loaded'));
  view.url = 'c';
  expect(view.url).toBe('b');
  await vi.waitFor(() => expect(view.url).toBe('c'));
  expect(await view.updateBounding({ ...bounding, width: 10.5 })).toBeUndefined();
  await view.updateBounding(bounding);
  expect(update.mock.calls).toEqual([[{ id: 3, name: 'a', url: 'c' }], [{ id: 3, name: 'a', bounding }]]);
});

test('a view that cannot be created logs an error, and causes no unhandled rejection', async () => {
  const logError = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { view } = createView({ errNo: 1, errMsg: 'bv name 重复！' });
  await vi.waitFor(() => expect(String(logError.mock.calls[0]?.[1])).toContain('重复'));
  expect(view.status).toBe('Init');
});
