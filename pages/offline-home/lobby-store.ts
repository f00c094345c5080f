/**
 * What the page's components share: who is signed in, and `routeName`, which changes with each "refresh". No component
 * uses `filterData` and `searchTag`.
 */
import { parseJson } from '../../src/vocabulary/parse-json';
import { PageStore } from '../kit/page-store';

const KEY_OF_ACTION = {
  setIsLogin: 'isLogin',
  setUid: 'uid',
  setUserInfo: 'userInfo',
  setFilterData: 'filterData',
  setSearchTag: 'searchTag',
  setRouteName: 'routeName',
} as const;

function createLobbyState() {
  return {
    isLogin: false,
    uid: '',
    userInfo: {} as { uname?: string; avatar?: string },
    filterData: {},
    searchTag: {},
    routeName: '',
  };
}
type LobbyState = ReturnType<typeof createLobbyState>;

const createSetter = (key: keyof LobbyState) => (state: LobbyState, value: never) => {
  state[key] = value;
};

export const LobbyStore = new PageStore({
  state: createLobbyState(),
  actions: Object.fromEntries(
    Object.entries(KEY_OF_ACTION).map(([action, key]) => [action, createSetter(key)]),
  ),
});

/** The student's record, which the home page has stored. */
export const USER_INFO: Record<string, unknown> =
  parseJson(localStorage.getItem('win_student_userInfo'), {}, error =>
    console.error('win_student_userInfo', error),
  ) ?? {};

/** Puts the student into the store. Once is enough, because nobody signs in or out on this page. */
export function storeStudent(): void {
  const { isLogin, uid, uname, avatar } = USER_INFO;
  if (!isLogin) return;
  LobbyStore.dispatch('setIsLogin', true);
  LobbyStore.dispatch('setUid', String(uid));
  LobbyStore.dispatch('setUserInfo', { uname, avatar });
}
