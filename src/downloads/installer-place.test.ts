import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fakeShell } from '../../test/support/fake-shell';
import { localData } from '../base/store/local-data';
import { LocalDataKey } from '../vocabulary';
import { chooseInstallerPath, readInstallerPath } from './installer-place';

const downloadsFolder = fakeShell.application.getPath('downloads');

test('readInstallerPath ignores every stored path that the client has not chosen for an installer', () => {
  const chosenPath = chooseInstallerPath();
  expect(readInstallerPath()).toBe(chosenPath);
  const foreignPaths = [
    '/bin/sh',
    join(downloadsFolder, 'tool.exe'),
    `${downloadsFolder}/../elsewhere/Update.exe`,
    '',
    5,
    null,
  ];
  for (const path of foreignPaths) {
    localData.set(LocalDataKey.INSTALLER, path);
    expect(readInstallerPath()).toBeUndefined();
  }
});
