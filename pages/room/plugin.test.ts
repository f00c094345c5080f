import { afterEach, expect, test, vi } from 'vitest';
import { createApp } from 'vue';

await vi.hoisted(async () => (await import('../../test/support/page-globals')).stubPage());
const { roomPagePlugin, startRoomLayer } = await import('./plugin');

const skin = { name: 'autumn' };

/** What the components of a page find on themselves, and what the window is asked to show. */
function startPage() {
  const overlays = { toast: vi.fn(), dialog: vi.fn(() => 'dialog') };
  const layer = { overlays, themes: { getSkinDialog: () => skin } };
  const { config } = createApp({}).use(roomPagePlugin(layer as never));
  const { $toast, $dialog } = config.globalProperties;
  return { $toast, $dialog, overlays };
}

afterEach(() => Object.assign(window, { parent: window }));

test('components open toasts unchanged, and dialogs with the theme of their lesson', () => {
  const { $toast, $dialog, overlays } = startPage();
  $toast('已保存');
  expect(overlays.toast).toHaveBeenCalledWith('已保存');
  expect($dialog({ msg: '离开？' })).toBe('dialog');
  expect(overlays.dialog).toHaveBeenCalledWith({ msg: '离开？', skin });
});

test('in a frame, toasts are passed on to the parent page, and dialogs do not open', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  Object.assign(window, { parent: {} });
  const { $toast, $dialog, overlays } = startPage();
  $toast('已保存');
  $toast({ msg: '已保存', duration: 2 });
  expect(overlays.toast.mock.calls).toEqual([
    [{ msg: '已保存', isProxy: true }],
    [{ msg: '已保存', duration: 2, isProxy: true }],
  ]);
  expect($dialog({ msg: '离开？' })).toBeUndefined();
  expect(overlays.dialog).not.toHaveBeenCalled();
});

test("the page adds what a client's view manager lacks, and leaves its own methods as they are", async () => {
  vi.stubGlobal('addEventListener', () => {});
  const updateBrowserView = vi.fn();
  const hasBrowserView = async () => true;
  const client = { invokeEmitOn: { on() {} }, bvManager: { updateBrowserView, hasBrowserView } };
  const { bvManager } = startRoomLayer(client as never).host;
  await bvManager.setMiniSizeBrowserView({ name: 'board' });
  expect(updateBrowserView).toHaveBeenCalledWith({
    name: 'board',
    bounding: { x: 0, y: 0, width: 0, height: 0 },
  });
  expect(bvManager.hasBrowserView).toBe(hasBrowserView);
  expect(() => startRoomLayer({ ...client, bvManager: Object.freeze({}) } as never)).not.toThrow();
});
