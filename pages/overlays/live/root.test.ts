import { beforeEach, expect, test, vi } from 'vitest';
import { nextTick } from 'vue';
import type { RoomHost } from '../../room/kernel/host';
import type { CommonUIType } from '../../room/vocabulary/overlays';

// The module reads the page's globals when it is imported, so they are stubbed before.
await vi.hoisted(async () => (await import('../../../test/support/page-globals')).stubPage());
const { OverlayRoot } = await import('./root');

const ENERGY_VIEW = 'COMMON_UI_RESIDENT_SINGLE_EnergyShow';
const bounding = { x: 0, y: 163, width: 230, height: 300 };

function openPage() {
  const sentEvents: string[] = [];
  const listeners = new Map<string, (data: unknown) => void>();
  const destroyBrowserView = vi.fn(async () => ({ errNo: 0 }));
  const host = {
    invokeEmitOn: {
      emit: (name: string) => void sentEvents.push(name),
      on: (name: string, listener: (data: unknown) => void) => void listeners.set(name, listener),
    },
    bvManager: { destroyBrowserView },
  } as unknown as RoomHost;
  const notices = {
    openDialog: vi.fn(),
    closeDialogs: vi.fn(() => 'dialog_1'),
    openToast: vi.fn(),
    openCount: 0,
  };
  const root = new OverlayRoot(notices, host);
  return {
    root,
    host,
    sentEvents,
    destroyBrowserView,
    notices,
    emit: (name: string, data: unknown) => listeners.get(name)!(data),
  };
}

beforeEach(() => void vi.useFakeTimers());

test('a resident view keeps its size while it has an overlay, and shrinks when that closes', async () => {
  const { root, sentEvents, emit } = openPage();
  const show = (fields = {}) =>
    root.UIInject(
      ENERGY_VIEW,
      'EnergyShow',
      JSON.stringify({ componentName: 'energyShow_1', bounding, ...fields }),
    );
  show();
  await nextTick();
  expect(sentEvents).toEqual(['setDefaultSizeBrowserView']);
  // Taken over after a reload of the classroom: emptied and filled in one turn.
  show({ __reset: true });
  await nextTick();
  expect(sentEvents).toHaveLength(1);
  emit('commonUIClose', { name: 'another view', all: true });
  expect(root.openOverlays.size).toBe(1);
  emit('commonUIClose', { name: ENERGY_VIEW, all: true });
  await nextTick();
  expect(sentEvents).toEqual(['setDefaultSizeBrowserView', 'setMiniSizeBrowserView']);
});

test('a new overlay replaces the old one of its type, and stays open when the old one ends', () => {
  const { root } = openPage();
  root.UIInject('bigSkill_1', 'BigSkill', { componentName: 'first' });
  const [firstOverlay] = root.openOverlaysOf('BigSkill');
  root.UIInject('bigSkill_1', 'BigSkill', { componentName: 'second' });
  root.close(firstOverlay!);
  expect(root.openOverlaysOf('BigSkill')[0]!.componentName).toBe('second');
  expect(root.commonUIQueue.number).toBe(2);
  root.handlerClose('BigSkill');
  expect(root.commonUIQueue.number).toBe(0);
});

test.each<[what: string, type: string, params: unknown]>([
  ['no data', 'BigSkill', undefined],
  ['an unknown kind', 'Fireworks', { componentName: 'x' }],
  ['no kind', '', {}],
])('a request with %s leaves no empty view over the lesson', async (_, type, params) => {
  const { root, destroyBrowserView } = openPage();
  root.UIInject('view_1', type as CommonUIType, params);
  await vi.advanceTimersByTimeAsync(1500);
  expect(destroyBrowserView).toHaveBeenCalledWith({ name: 'view_1' });
});

test('a view that was kept ready waits for its overlay from the moment it is needed', async () => {
  const { root, host, destroyBrowserView } = openPage();
  await vi.advanceTimersByTimeAsync(9900);
  host.__browserViewName__ = 'praise_1';
  await vi.advanceTimersByTimeAsync(4000);
  root.UIInject('praise_1', 'BigSkill', {});
  await vi.advanceTimersByTimeAsync(60_000);
  expect(destroyBrowserView).not.toHaveBeenCalled();

  const { host: secondHost, destroyBrowserView: destroySecondView } = openPage();
  secondHost.__browserViewName__ = 'praise_2';
  await vi.advanceTimersByTimeAsync(10_000);
  expect(destroySecondView).toHaveBeenCalledWith({ name: 'praise_2' });
});

test('the camera is released when its overlay closes, and only then', () => {
  const { root, sentEvents } = openPage();
  root.reset();
  expect(sentEvents).toEqual([]);
  root.UIInject('camera_1', 'CameraUpload', {});
  root.reset();
  expect(sentEvents).toEqual(['listenToVuexChange']);
});
