import { afterEach, expect, test, vi } from 'vitest';
import { LocalDataLog } from '../src/base/log/logger';
import { localData } from '../src/base/store/local-data';
import { appState, STATE } from '../src/base/store/state-hub';
import { StoreDocument } from '../src/base/store/store-document';
import { studentAppConfig } from '../src/config';
import { grayControl } from '../src/settings/gray-control';
import { DataService } from './data-service';

afterEach(() => {
  vi.restoreAllMocks();
  appState.reset();
});

function startWith(storedValues: Record<string, unknown>, setInitConfig = () => {}): StoreDocument {
  const store = new StoreDocument(storedValues);
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(localData, 'get').mockImplementation(key => store.get(key));
  vi.spyOn(localData, 'set').mockImplementation((key, value) => store.set(key, value));
  vi.spyOn(grayControl, 'setInitConfig').mockImplementation(setInitConfig);
  new DataService()._bootstrap();
  return store;
}

test.each([
  [{ appInfo: { uid: 2417 } }, 2417],
  [{ appInfo: { uid: 0 } }, '0'],
  [{}, '0'],
])('a start with the store %j sets the user id %j', (storedValues, uid) => {
  const setUid = vi.spyOn(studentAppConfig, '_setUid').mockImplementation(() => {});
  const store = startWith({ ...storedValues, pluginCrashNmu: 4 });
  expect(appState.getState(STATE.USER.UID)).toBe(uid);
  expect(setUid.mock.calls).toEqual(uid === '0' ? [] : [[uid]]);
  expect(store.get('pluginCrashNmu')).toBe(0);
  expect(appState.getState(STATE.PERFORMANCE.APP_START_TIME)).toBeGreaterThan(0);
});

test('a step that fails is logged and the next ones follow', () => {
  const logError = vi.spyOn(LocalDataLog, 'error').mockImplementation(() => {});
  startWith({}, () => {
    throw new Error('no switches');
  });
  expect(logError.mock.calls).toEqual([['初始化本地数据失败', 'no switches']]);
  expect(appState.getState(STATE.APP.APP_CONFIG)).toBeDefined();
});
