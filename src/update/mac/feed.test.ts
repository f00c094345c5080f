import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { fakeShell } from '../../../test/support/fake-shell';
import { isFeedAddress, modifyUpdateConfig, toFeedFolder } from './feed';

test('modifyUpdateConfig sets the address in the feed file, and leaves a broken file unchanged', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'feed-'));
  vi.spyOn(fakeShell.application, 'getPath').mockReturnValue(folder);
  const feedPath = join(folder, 'app-update.yml');
  await modifyUpdateConfig('https://h/1');
  for (const [before, after] of [
    ['provider: generic\nurl: https://old\n', 'provider: generic\nurl: https://h/1\n'],
    ['provider: generic\n', 'provider: generic\nurl: https://h/1\n'],
    ['a: [', 'a: ['],
  ] as const) {
    writeFileSync(feedPath, before);
    await modifyUpdateConfig('https://h/1');
    expect(readFileSync(feedPath, 'utf8')).toBe(after);
  }
  rmSync(folder, { recursive: true });
});

test.each([
  ['https://h.example:8080/a/v1.2/mac', true],
  ['HTTP://h/a?b=c&d', true],
  ['https://h/a??b', true],
  ['https://h/100%/a', false],
  ['https://h/a b', false],
  ['https://h..example/a', false],
  ['https://h/a/..', false],
  ['file:///a', false],
  [`https://${'a'.repeat(50_000)}!`, false],
  [`https://h/${'a?'.repeat(50_000)}!`, false],
])('isFeedAddress accepts valid web addresses only, and is always fast (case %#)', (address, isAllowed) => {
  const start = performance.now();
  expect(isFeedAddress(address)).toBe(isAllowed);
  expect(performance.now() - start).toBeLessThan(500);
});

test.each([
  ['https://h/mac/lastapp.dmg', 'https://h/mac'],
  ['/a', '/'],
  ['abc', 'ab'],
])('the feed folder of %s is %s', (url, folder) => expect(toFeedFolder(url)).toBe(folder));
