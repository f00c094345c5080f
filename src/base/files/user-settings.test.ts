import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, sep } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { APP_USER_LOCAL_OFFLINE_PATH } from '../../config';
import { User } from '../log/logger';
import { STATE, StateManager, type StateValues } from '../store/state-hub';
import { StoreDocument } from '../store/store-document';
import { FilePathManager } from './page-folders';
import { UserSettingManager } from './user-settings';

let folder: string;
let store: StoreDocument;
let state: StateManager<StateValues>;
let settings: UserSettingManager;
let pathManager: FilePathManager;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velmora-settings-'));
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  for (const level of ['info', 'debug'] as const) vi.spyOn(User, level).mockImplementation(() => {});
  store = new StoreDocument();
  state = new StateManager<StateValues>();
  settings = new UserSettingManager(store, state);
  pathManager = new FilePathManager(settings);
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

test('a fresh profile starts with the default folders, in store and state', async () => {
  await settings.initialize();
  const storedSettings = store.toJSON();
  expect(storedSettings).toEqual({
    screenShot: expect.stringMatching(/笔记截屏.$/),
    cacheVideo: APP_USER_LOCAL_OFFLINE_PATH,
    desktop: storedSettings.screenShot,
    documents: expect.stringMatching(/笔记截屏.$/),
    vrellDocument: expect.stringMatching(/Fenmar.$/),
  });
  expect(String(storedSettings.documents).endsWith(sep)).toBe(true);
  expect(Object.values(state.getState(STATE.USER.SETTING))).toEqual(Object.values(storedSettings));
});

test('a chosen folder is kept after a restart, and a reset brings the default back', async () => {
  store.set('cacheVideo', '/mine');
  await settings.initialize();
  expect(settings.getSetting('cacheVideo')).toBe('/mine');
  settings.resetSetting('cacheVideo');
  settings.resetSetting('unknown');
  expect([store.get('cacheVideo'), store.get('unknown')]).toEqual([APP_USER_LOCAL_OFFLINE_PATH, undefined]);
  settings.setSetting('unknown', 'x');
  expect([settings.getSetting('unknown'), state.hasState('unknown')]).toEqual(['x', false]);
});

test('before the settings are loaded, pages are refused and nothing changes', async () => {
  expect(() => settings.getSetting('desktop')).toThrow('UserSettingManager is not initialized.');
  expect(await pathManager.setPath('desktop', '/a')).toEqual({ code: 500, name: 'setDir', data: {} });
  expect(await pathManager.getPath('desktop')).toEqual({ code: 500, name: 'getDir', data: {} });
  expect(store.toJSON()).toEqual({});
});

test('screenshot folders end in "/", others stay as given', async () => {
  await settings.initialize();
  const chosenFolders = { screenShot: '/a', desktop: '/b', documents: '/c/' };
  for (const [type, path] of Object.entries(chosenFolders)) {
    expect(await pathManager.setPath(type, path)).toEqual({ code: 200, name: 'setDir', data: {} });
  }
  expect(Object.keys(chosenFolders).map(type => store.get(type))).toEqual(['/a/', '/b', '/c/']);
  await pathManager.setPath('screenShot', '');
  expect(store.get('screenShot')).toBe('');
});

test('getPath creates the folder, unless autoCreate is false or a file is in its place', async () => {
  await settings.initialize();
  const path = join(folder, 'a', '笔记');
  await pathManager.setPath('documents', path);
  const reply = { code: 200, name: 'getDir', data: { path } };
  expect([await pathManager.getPath('documents', { autoCreate: false }), existsSync(path)]).toEqual([
    reply,
    false,
  ]);
  expect([await pathManager.getPath('documents'), existsSync(path)]).toEqual([reply, true]);

  writeFileSync(join(folder, 'file'), '');
  await pathManager.setPath('documents', join(folder, 'file', 'below'));
  expect((await pathManager.getPath('documents')).code).toBe(500);
  expect(await pathManager.createDirectory(join(folder, 'file', 'below'))).toBe(false);
  expect(await pathManager.createDirectory(pathToFileURL(join(folder, 'by address')).href)).toBe(true);
  expect(existsSync(join(folder, 'by address'))).toBe(true);
});

test('an empty choice falls back to the default', async () => {
  await settings.initialize();
  settings.setSetting('cacheVideo', '');
  const reply = await pathManager.getPath('cacheVideo', { autoCreate: false });
  expect(reply.data).toEqual({ path: APP_USER_LOCAL_OFFLINE_PATH });
  expect(store.get('cacheVideo')).toBe(APP_USER_LOCAL_OFFLINE_PATH);
});
