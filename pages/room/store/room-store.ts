/** The one store of a classroom page. */
import { PageStore, type StoreModule } from '../../kit/page-store';
import type { RoomCommonData } from '../data/common-data';
import { getDefaultDefinition } from '../data/definition';
import type { RoomHost } from '../kernel/host';
import { isRoomPage, RoomEnv } from '../kernel/room-env';
import { createRootModule } from './root-state';
import { emitStoreChange } from './store-sync';
import { initialPowerMode } from './switches';

/** Limits of the class's chat. */
function createHotChatState() {
  return {
    IS_SELF_HOT_CHAT_ON: true,
    HOT_WORD_LIST: [] as unknown[],
    IS_FORBIDDEN_SINGLE: false,
    IS_FORBIDDEN_PART: false,
    IS_FORBIDDEN_WHOLE: false,
    STU_EXT_DATA: '' as unknown,
    DISPLAY_CHAT_TIME: 5000,
    CHAT_WORD_COUNT: 30,
    CHAT_INTERVAL: 5,
    HOT_WORD_CONF: { show: false },
    CHAT_BOX_CONF: { show: false },
    IS_BARRAGE_OPEN: true,
    IS_ONLY_TEACHER_OPEN: false,
  };
}
export type HotChatState = ReturnType<typeof createHotChatState>;

const REPLACING_ACTIONS = {
  SET_IS_HOT_CHAT_ON: 'IS_SELF_HOT_CHAT_ON',
  SET_HOT_WORD_LIST: 'HOT_WORD_LIST',
  SET_STU_EXT_DATA: 'STU_EXT_DATA',
  SET_CHAT_WORD_COUNT: 'CHAT_WORD_COUNT',
  SET_CHAT_INTERVAL: 'CHAT_INTERVAL',
  SET_HOT_WORD_CONF: 'HOT_WORD_CONF',
  SET_CHAT_BOX_CONF: 'CHAT_BOX_CONF',
  SET_BARRAGE: 'IS_BARRAGE_OPEN',
  SET_ONLY_TEACHER: 'IS_ONLY_TEACHER_OPEN',
} as const satisfies Record<string, keyof HotChatState>;

/** The parent page gets copies of these for the service's automatic tests. */
const COPIED_ACTIONS = {
  SET_IS_FORBIDDEN_SINGLE: ['IS_FORBIDDEN_SINGLE', 'isForbiddenSingle'],
  SET_IS_FORBIDDEN_PART: ['IS_FORBIDDEN_PART', 'isForbiddenPart'],
  SET_IS_FORBIDDEN_WHOLE: ['IS_FORBIDDEN_WHOLE', 'isForbiddenWhole'],
} as const;

interface TestingPage {
  _Helper?: { hotCat?: Record<string, unknown> };
}

export function createHotChatModule(
  copiesToParent = RoomEnv.isTestEnv() && RoomEnv.isIframe(),
): StoreModule<HotChatState> {
  const createReplaceAction = (key: keyof HotChatState) => (state: HotChatState, value: never) => {
    state[key] = value;
  };
  const createCopiedAction =
    (key: keyof HotChatState, testName: string) =>
    (state: HotChatState, value: never): void => {
      state[key] = value;
      const testState = copiesToParent ? (window.parent as TestingPage)._Helper?.hotCat : undefined;
      if (testState) testState[testName] = value;
    };
  return {
    state: createHotChatState(),
    actions: {
      ...Object.fromEntries(
        Object.entries(REPLACING_ACTIONS).map(([action, key]) => [action, createReplaceAction(key)]),
      ),
      ...Object.fromEntries(
        Object.entries(COPIED_ACTIONS).map(([action, [key, testName]]) => [
          action,
          createCopiedAction(key, testName),
        ]),
      ),
      SET_DISPLAY_CHAT_TIME: (state: HotChatState, seconds: number) => {
        state.DISPLAY_CHAT_TIME = seconds * 1000;
      },
    },
    mutations: { SET_DISPLAY_CHAT_TIME: createReplaceAction('DISPLAY_CHAT_TIME') },
  };
}

export interface UiState {
  IS_FULL_SCREEN: boolean;
}

export function createUiModule(notifyOtherPages?: (isFullScreen: boolean) => void): StoreModule<UiState> {
  return {
    state: { IS_FULL_SCREEN: false },
    actions: {
      SET_IS_FULL_SCREEN(state, isFullScreen: boolean) {
        state.IS_FULL_SCREEN = isFullScreen;
        notifyOtherPages?.(isFullScreen);
      },
    },
    mutations: {
      SET_IS_FULL_SCREEN(state, isFullScreen: boolean) {
        state.IS_FULL_SCREEN = isFullScreen;
      },
    },
  };
}

const createNetworkModule = (): StoreModule<{ NETWORK_LATE_TIME: unknown }> => ({
  state: { NETWORK_LATE_TIME: '' },
  actions: {
    SET_NETWORK_LATE_TIME(state, time: unknown) {
      state.NETWORK_LATE_TIME = time;
    },
  },
});

export function createRoomStore(data: RoomCommonData, bus: RoomHost['invokeEmitOn']) {
  const classFacts = {
    credit: data.getCredit(),
    isPowerMode: initialPowerMode(data),
    isRtmpQuality: getDefaultDefinition(data),
  };
  const notifyOtherPages = (isFullScreen: boolean) =>
    emitStoreChange('SET_IS_FULL_SCREEN', isFullScreen, bus);
  return new PageStore(createRootModule(classFacts), {
    hotChat: createHotChatModule(),
    // The classroom page decides for all pages of its window.
    ui: createUiModule(isRoomPage() ? notifyOtherPages : undefined),
    network: createNetworkModule(),
  });
}
