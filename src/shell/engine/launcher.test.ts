import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import { startEngine } from './launcher';

test.skipIf(process.platform === 'win32')(
  'a browser that exits during its start is started once more',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'velmora-launcher-'));
    onTestFinished(() => removeFolder(folder));
    onTestFinished(() => void vi.unstubAllEnvs());
    const browserPath = join(folder, 'browser');
    writeFileSync(browserPath, '#!/bin/sh\necho started >> "$0.log"\n', { mode: 0o755 });
    vi.stubEnv('VELMORA_BROWSER', browserPath);
    const profileFolder = join(folder, 'profile');
    const whenStarted = startEngine(
      { profileFolder, switches: new Map(), preferences: {}, localState: {} },
      '',
    );
    await expect(whenStarted).rejects.toThrow('did not start');
    expect(readFileSync(`${browserPath}.log`, 'utf8')).toBe('started\nstarted\n');
  },
);
