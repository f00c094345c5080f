import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { fakeShell } from '../../../test/support/fake-shell';
import { modifyUpdateConfig } from './feed';

vi.mock('../../shell', async () => (await import('../../../test/support/fake-shell')).fakeShell);

test('the feed file gets its address and keeps the rest; a broken one stays as it is', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'feed-'));
  vi.spyOn(fakeShell.application, 'getPath').mockReturnValue(folder);
  const file = join(folder, 'app-update.yml');
  await modifyUpdateConfig('https://h/1');
  for (const [before, after] of [
    ['provider: generic\nurl: https://old\n', 'provider: generic\nurl: https://h/1\n'],
    ['provider: generic\n', 'provider: generic\nurl: https://h/1\n'],
    ['a: [', 'a: ['],
  ] as const) {
    writeFileSync(file, before);
    await modifyUpdateConfig('https://h/1');
    expect(readFileSync(file, 'utf8')).toBe(after);
  }
  rmSync(folder, { recursive: true });
});
