import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import { type ApplicationParts, ShellApplication } from './application';

test('a browser that is too old for the client is refused', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-application-'));
  onTestFinished(() => removeFolder(folder));
  const engine = { onGone() {}, browser: { send: async () => ({ product: 'Chrome/109.0.5414.120' }) } };
  const application = new ShellApplication();
  application.setPath('userData', folder);
  application.connect({
    startEngine: async () => engine,
    readEngineSettings: async () => ({ switches: [], preferences: {}, localState: {} }),
  } as never as ApplicationParts);
  await expect(application.start()).rejects.toThrow('Chrome/109.0.5414.120 is too old');
});
