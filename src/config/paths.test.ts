import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { APP_HOME_PATH, APP_USER_LOCAL_DATA_PATH, APP_USER_LOCAL_OFFLINE_PATH } from './paths';

const SERVER_FOLDER = vi.hoisted(() => '\\\\server\\anna\\AppData\\');
vi.mock('../shell', () => ({
  application: {
    setName: () => {},
    getPath: (folder: string) => (folder === 'appData' ? `${SERVER_FOLDER}Roaming` : folder),
  },
}));

test('if a school keeps the roaming folder on a server, lessons lie there, but no logs', () => {
  expect(APP_USER_LOCAL_DATA_PATH).toContain(join(APP_HOME_PATH, 'AppData'));
  expect(APP_USER_LOCAL_OFFLINE_PATH).toContain(SERVER_FOLDER);
});
