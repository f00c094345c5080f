import { expect, test, vi } from 'vitest';
import { isWritableLessonFile } from './lesson-files';

vi.mock('node:path', async original => {
  const { win32 } = await original<typeof import('node:path')>();
  return { ...win32, default: win32 };
});
vi.mock('../../config', () => ({
  APP_HOME_PATH: 'C:\\Users\\anna',
  APP_DATA_PATH: 'H:\\Application Data',
  APP_USER_LOCAL_TEMP_PATH: 'C:\\Users\\anna\\AppData\\Local\\Orvane\\Temp\\',
}));
vi.mock('../../base/tools/environment', () => ({ isWindows: true }));
// The student's home has two names.
vi.mock('../../base/store/local-data', () => ({
  localData: { get: (folder: string) => (folder === 'documents' ? 'H:\\' : '\\\\server\\anna') },
}));
vi.mock('../schemes/protocol-convert', () => ({}));

test.each([
  ['H:\\Documents\\drawn.png', true],
  ['\\\\server\\anna\\Documents\\drawn.png', true],
  ['\\\\server\\berta\\Documents\\drawn.png', false],
  ['H:\\Application Data\\Orvane\\config.json', false],
  ['\\\\server\\anna\\APPLICATION DATA.\\Orvane\\config.json', false],
  ['H:\\old\\AppData\\Roaming\\Orvane\\config.json', false],
])('courseware may change %s, when the student keeps pictures on a server: %s', (path, isOwn) =>
  expect(isWritableLessonFile(path)).toBe(isOwn),
);
