import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import { readTextSync } from '../tools/held-files';
import { prepareProfile } from './profile';

vi.mock('../tools/held-files', { spy: true });

test('the settings of the browser are kept if a virus scanner has locked them, and replaced if the disk has lost them', () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-profile-'));
  onTestFinished(() => removeFolder(folder));
  const path = join(folder, 'Local State');
  const prepare = () => {
    prepareProfile(folder, {}, { own: 1 });
    return JSON.parse(readFileSync(path, 'utf8'));
  };
  const prepareDespite = (code: string) => {
    vi.mocked(readTextSync).mockImplementationOnce(() => {
      throw Object.assign(new Error(code), { code });
    });
    return prepare();
  };
  writeFileSync(path, '{"key":"to all cookies"}');
  expect(() => prepareDespite('EBUSY')).toThrow('EBUSY');
  expect(prepare()).toEqual({ key: 'to all cookies', own: 1 });
  expect(prepareDespite('EIO')).toEqual({ own: 1 });
});
