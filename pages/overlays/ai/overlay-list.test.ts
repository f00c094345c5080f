import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { nextTick } from 'vue';
import { wrapHost } from './host';
import { createOverlayList } from './overlay-list';
import { OwnView } from './own-view';

type Listener = (data: unknown) => void;

/** A client with one view, and a room page that answers as told; "silent" is no answer. */
function openPage(answer: unknown = true) {
  let bounding = { x: 0, y: 0, width: 0, height: 0 };
  const updates: string[] = [];
  const reportedOverlays: { name: string; options: object }[] = [];
  const listeners = new Map<string, Listener>();
  const host = wrapHost({
    invokeMethod: { getContentSize: async () => ({ errNo: 0, data: [1920, 1080] }) },
    bvManager: {
      getBrowserViewInfo: async () => ({ errNo: 0, data: { bounding } }),
      async updateBrowserView(view: { id: number; name: string; bounding: typeof bounding }) {
        bounding = view.bounding;
        updates.push(`${view.id} ${view.name} ${bounding.width}x${bounding.height}`);
        return { errNo: 0 };
      },
    },
    invokeEmitOn: {
      on: (eventName: string, listener: Listener) => listeners.set(eventName, listener),
      emit(_: string, overlay: (typeof reportedOverlays)[0], reply: Listener) {
        reportedOverlays.push(overlay);
        if (answer !== 'silent') setTimeout(() => reply(answer), 10);
      },
    },
  } as never);
  const list = createOverlayList(host, new OwnView(host, 'common'));
  const listNames = () => list.currentComponentList.value.map(({ name }) => name);
  const show = (type: string, params?: object) => list.inject({ id: 6, name: 'ui', type, params });
  const withdraw = (name: string) => listeners.get('COMMON_UI_PAGE_CLOSE')!({ name });
  return { ...list, listNames, show, withdraw, updates, reportedOverlays };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the view fills the window while it has an overlay, and then shrinks to no size', async () => {
  const { show, withdraw, updates } = openPage();
  show('detect');
  show('Feedback');
  show('Classover');
  await vi.advanceTimersByTimeAsync(50);
  expect(updates).toEqual(['6 ui 1920x1080']);
  withdraw('Feedback');
  withdraw('Classover');
  await vi.advanceTimersByTimeAsync(50);
  expect(updates).toEqual(['6 ui 1920x1080', '6 ui 0x0']);
});

test('an overlay that is withdrawn while the view grows leaves no empty view over the lesson', async () => {
  const { show, withdraw, updates } = openPage();
  show('Feedback');
  for (const _ of ['the list has changed', 'the view has begun to grow']) await nextTick();
  withdraw('Feedback');
  await vi.advanceTimersByTimeAsync(50);
  expect(updates).toEqual(['6 ui 1920x1080', '6 ui 0x0']);
});

test('a new overlay replaces the one of its type, and Abnormal replaces Loading', () => {
  const { show, listNames, currentComponentList } = openPage();
  show('Loading');
  show('Feedback', { type: 0 });
  show('Abnormal');
  show('Feedback', { type: 4 });
  expect(listNames()).toEqual(['Abnormal', 'Feedback']);
  expect(currentComponentList.value[1]!.options).toEqual({ type: 4 });
});

test.each<[string, unknown]>([
  ['an unknown type', { type: 'toString' }],
  ['broken JSON', '{"type":'],
  ['JSON that is not an object', '7'],
])('a message with %s shows no overlay, and the view keeps its name', async (_, message) => {
  const { inject, listNames, show, updates } = openPage();
  show('detect');
  inject(message as string);
  expect(listNames()).toEqual([]);
  inject('{"type":"Feedback"}');
  await vi.advanceTimersByTimeAsync(50);
  expect(updates).toEqual(['6 ui 1920x1080']);
});

test.each<[answer: unknown, after: number, left: string[]]>([
  [true, 50, []],
  [false, 60_000, ['Classover']],
  ['silent', 2900, ['Classover']],
  ['silent', 3100, []],
])(
  'an overlay closes, the room answers %j; after %i ms the list is %j',
  async (answer, waitMs, remainingNames) => {
    const { show, close, listNames, reportedOverlays, currentComponentList } = openPage(answer);
    show('Classover', { lesson: 8 });
    void close(currentComponentList.value[0]!);
    await vi.advanceTimersByTimeAsync(waitMs);
    expect(reportedOverlays).toEqual([{ name: 'Classover', options: { lesson: 8, isShow: false } }]);
    expect(listNames()).toEqual(remainingNames);
  },
);

test('an overlay that the room keeps does not cover the lesson once it is closed, and starts anew when it is shown again', async () => {
  const { show, close, updates, currentComponentList } = openPage(null);
  show('Classover');
  const { componentKey } = currentComponentList.value[0]!;
  void close(currentComponentList.value[0]!);
  await vi.advanceTimersByTimeAsync(50);
  expect(updates.at(-1)).toBe('6 ui 0x0');
  show('Classover');
  await vi.advanceTimersByTimeAsync(50);
  expect(updates.at(-1)).toBe('6 ui 1920x1080');
  expect(currentComponentList.value[0]!.componentKey).not.toBe(componentKey);
});

test('the answer of the room to a closed overlay does not remove a newer one of the same type', async () => {
  const { show, close, listNames, currentComponentList } = openPage();
  show('Feedback');
  void close(currentComponentList.value[0]!);
  await vi.advanceTimersByTimeAsync(5);
  show('Feedback');
  await vi.advanceTimersByTimeAsync(50);
  expect(listNames()).toEqual(['Feedback']);
});

test('the catalogue is removed only after it has slid out', async () => {
  const { show, withdraw, listNames, currentComponentList } = openPage();
  show('Menu', { isShow: true });
  withdraw('Menu');
  expect(currentComponentList.value[0]!.options.isShow).toBe(false);
  await vi.advanceTimersByTimeAsync(190);
  expect(listNames()).toEqual(['Menu']);
  await vi.advanceTimersByTimeAsync(20);
  expect(listNames()).toEqual([]);
});
