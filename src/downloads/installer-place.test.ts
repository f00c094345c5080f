import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fakeShell } from '../../test/support/fake-shell';
import { localData } from '../base/store/local-data';
import { LocalDataKey } from '../vocabulary';
import { chooseInstallerPath, storedInstaller } from './installer-place';

const downloads = fakeShell.application.getPath('downloads');

test('storedInstaller ignores every stored path that the client has not chosen for an installer', () => {
  const chosen = chooseInstallerPath();
  expect(storedInstaller()).toBe(chosen);
  const others = [
    '/bin/sh',
    join(downloads, 'tool.exe'),
    `${downloads}/../elsewhere/Update.exe`,
    '',
    5,
    null,
  ];
  for (const path of others) {
    localData.set(LocalDataKey.INSTALLER, path);
    expect(storedInstaller()).toBeUndefined();
  }
});
