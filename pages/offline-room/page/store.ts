import { PageStore } from '../../kit/page-store';
import { createHotChatModule, createUiModule, type UiState } from '../../room/store/room-store';
import { createRootModule, type RoomState } from '../../room/store/root-state';

/** A new object each time, so that watchers also notice a praise that is the same as the last one. */
const createMarker = () => ({});

/** The classroom's state. A recorded lesson changes little of it: screenshots, full screen, a player that failed. */
export function createStore() {
  const { state, actions } = createRootModule({ credit: 0, isPowerMode: false, isRtmpQuality: undefined });
  const lessonState = {
    isSD: false as unknown,
    hasSubmitSpeakAll: false as unknown,
    praiseInfo: { show: createMarker(), data: null as unknown },
  };
  type State = RoomState & typeof lessonState;
  const store = new PageStore<State>(
    {
      state: { ...state, ...lessonState },
      actions: {
        ...actions,
        setSD: (target: State, isSD: unknown) => void Object.assign(target, { isSD }),
        setSubmitSpeakAll: (target: State, hasSubmitSpeakAll: unknown) =>
          void Object.assign(target, { hasSubmitSpeakAll }),
        showPraise: (target: State, data: unknown) =>
          void Object.assign(target, { praiseInfo: { show: createMarker(), data } }),
      },
    },
    { hotChat: createHotChatModule(false), ui: createUiModule() },
  );
  return Object.assign(store, { ui: store.getModuleState<UiState>('ui') });
}
