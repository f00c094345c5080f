import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { cleanFolderNames } from './pictures';

test('special characters are removed from names of new folders, but not of existing folders and files', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'pictures-'));
  const existingFolder = join(folder, 'j.doe');
  mkdirSync(existingFolder);
  expect(await cleanFolderNames(`${existingFolder}\\第1讲 (a.b)?\\a.b.jpg`)).toBe(
    `${existingFolder.replaceAll('\\', '/')}/第1讲 ab/a.b.jpg`,
  );
  expect(await cleanFolderNames('C:\\shots\\my.folder\\a.jpg')).toBe('C:/shots/myfolder/a.jpg');
  expect(await cleanFolderNames('\\\\files.school\\home$\\my.folder\\a.jpg')).toBe(
    '//files.school/home$/myfolder/a.jpg',
  );
  expect(await cleanFolderNames('a.jpg')).toBe('a.jpg');
  rmSync(folder, { recursive: true });
});
