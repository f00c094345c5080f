import { expect, test, vi } from 'vitest';
import { computed, nextTick, watch } from 'vue';

await vi.hoisted(async () => (await import('../../../test/support/page-globals')).stubPage());
const { createRoomStore, createUiModule } = await import('./room-store');
const { readCommonData } = await import('../data/common-data');
const { subscribeStoreSync } = await import('./store-sync');
const { BeforeDestroyQueue } = await import('../kernel/before-destroy');

/** Events that reach every page of the window, the sender included. */
function createBus() {
  const listeners: [string, (data: unknown) => void][] = [];
  return {
    on: (name: string, listener: (data: unknown) => void) => {
      listeners.push([name, listener]);
      return () => {};
    },
    emit: (name: string, data?: unknown) => {
      for (const [eventName, listener] of listeners) if (eventName === name) listener(structuredClone(data));
    },
  };
}
const asHostBus = (fake: ReturnType<typeof createBus>) => fake as never;

test('storing the same value again notifies watchers, and numbers given as text are stored as numbers', async () => {
  const store = createRoomStore(readCommonData({}), asHostBus(createBus()));
  const onChange = vi.fn();
  watch(() => store.state.energyDataToggle, onChange);
  await store.dispatch('setEnergyData', { score: 1 });
  await nextTick();
  await store.dispatch('setEnergyData', { score: 1 });
  await nextTick();
  await store.dispatch('setMciroLevel', '7');
  await store.dispatch('hotChat/SET_DISPLAY_CHAT_TIME', 3);
  expect(onChange).toHaveBeenCalledTimes(2);
  expect(store.state.microLevel).toBe(7);
  expect(store.getModuleState('hotChat')).toMatchObject({ DISPLAY_CHAT_TIME: 3000 });
});

test('a mutation changes the state as its payload says, and tells no other page', async () => {
  const notifyOtherPages = vi.fn();
  const store = createRoomStore(readCommonData({}), asHostBus(createBus()));
  store.registerModule('ui', createUiModule(notifyOtherPages));
  store.commit('setMicroLevel', '7');
  store.commit('hotChat/SET_DISPLAY_CHAT_TIME', 3000);
  store.commit('ui/SET_IS_FULL_SCREEN', true);
  expect(store.getters).toMatchObject({
    microLevel: 7,
    'hotChat/DISPLAY_CHAT_TIME': 3000,
    'ui/IS_FULL_SCREEN': true,
  });
  expect(notifyOtherPages).not.toHaveBeenCalled();
  await store.dispatch('ui/SET_IS_FULL_SCREEN', false);
  expect(notifyOtherPages).toHaveBeenCalledWith(false);
  expect(store.getters['ui/IS_FULL_SCREEN']).toBe(false);
});

test('a registered module needs no actions, and can have getters of its own', () => {
  const store = createRoomStore(readCommonData({}), asHostBus(createBus()));
  type Quiz = { right: number; asked: number };
  store.registerModule('quiz', {
    state: { right: 1, asked: 1 },
    mutations: { ask: (quiz: Quiz) => void quiz.asked++ },
    getters: { share: ({ right, asked }: Quiz) => right / asked },
  });
  store.commit('quiz/ask');
  expect(store.getters['quiz/share']).toBe(0.5);
});

test('a page that has read a getter sees the module that is registered later, or once more', () => {
  const store = createRoomStore(readCommonData({}), asHostBus(createBus()));
  const shownValue = computed(() => store.getters['quiz/right']);
  expect(shownValue.value).toBeUndefined();
  for (const right of [1, 2]) {
    store.registerModule('quiz', { state: { right } });
    expect(shownValue.value).toBe(right);
  }
});

test.each(['listenToVuexChange', 'listenToStoreChange'])(
  'a page applies only its own keys from %s',
  async eventName => {
    const dispatch = vi.fn(async () => {});
    const windowBus = createBus();
    subscribeStoreSync(asHostBus(windowBus), { dispatch }, ['SET_IS_FORBIDDEN_PART'], 'hotChat');
    windowBus.emit(eventName, { key: 'setEnergyData', data: 1 });
    windowBus.emit(eventName, { key: 'SET_IS_FORBIDDEN_PART', data: true });
    expect(dispatch.mock.calls).toEqual([['hotChat/SET_IS_FORBIDDEN_PART', true]]);
  },
);

test('the class closes only after the clean-up of every page, even if a task of it fails', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const windowBus = createBus();
  const exit = vi.fn();
  const order: string[] = [];
  const classroom = new BeforeDestroyQueue(asHostBus(windowBus), exit, true);
  vi.stubGlobal('location', { pathname: '/chat' });
  const chat = new BeforeDestroyQueue(asHostBus(windowBus), exit, false);
  let finishChat = () => {};
  classroom.add({ name: 'camera', type: 'end', fn: () => order.push('end') });
  classroom.add({ name: 'broken', fn: () => Promise.reject(new Error('no')) });
  chat.add({ name: 'chat', fn: () => new Promise<void>(resolve => (finishChat = resolve)) });

  windowBus.emit('classRoomBeforeDestroy');
  await new Promise(resolve => setTimeout(resolve));
  expect(order).toEqual(['end']);
  expect(exit).not.toHaveBeenCalled();
  finishChat();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledTimes(1));
});
