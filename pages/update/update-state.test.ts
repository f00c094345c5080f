import { expect, test, vi } from 'vitest';
import { NEWER_PAGE, OLDER_PAGE, useUpdate } from './update-state';

function openUpdatePage(kind = NEWER_PAGE) {
  const listeners = new Map<string, (value: never) => void>();
  const sentMessages: unknown[][] = [];
  const connection = {
    send: (...message: unknown[]) => void sentMessages.push(message),
    on: (channel: string, listener: (value: never) => void) => void listeners.set(channel, listener),
  };
  const update = useUpdate(connection, kind);
  return {
    update,
    sentMessages,
    push: (channel: string, value?: unknown) => listeners.get(channel)?.(value as never),
  };
}

test('an update is offered, downloaded, retried after a failure, and completed', () => {
  const { update, sentMessages, push } = openUpdatePage();
  expect([update.notes.value, update.canSkip.value]).toEqual([['1.新功能升级，快来一起体验吧'], false]);
  push('UPDATE_DATA', { updateInfo: { url: 'u', content: 'a-#b-#-#c', forceUpdate: 0 } });
  expect(update.notes.value).toEqual(['1.a', '2.b', '3.', '4.c']);
  expect(update.canSkip.value).toBe(true);
  update.download();
  push('UPDATE_PERCENT', 7);
  expect([update.step.value, update.progressText.value]).toEqual(['downloading', '正在下载 (7.00%)...']);
  expect(update.canSkip.value).toBe(false);
  push('UPDATE_ERROR', 'diskFull');
  expect([update.step.value, update.percent.value, update.canSkip.value]).toEqual(['failed', 0, true]);
  expect(update.failureText.value).toContain('磁盘空间不足');
  update.downloadInBrowser();
  update.download();
  push('UPDATE_COMPLETED');
  expect(update.step.value).toBe('completed');
  // The student has declined the installer.
  push('UPDATE_ERROR', 'installer');
  expect(update.step.value).toBe('failed');
  expect(sentMessages).toEqual([
    ['UPDATE_PAGE_FINISH', {}],
    ['UPDATE_DOWNING', { retry: false }],
    ['MANUAL_DOWNLOAD', { url: 'u', retry: true }],
    ['UPDATE_DOWNING', { retry: true }],
  ]);
});

test.each([
  ['newer', NEWER_PAGE, 1, false],
  ['newer', NEWER_PAGE, '1', true],
  ['newer', NEWER_PAGE, undefined, true],
  ['older', OLDER_PAGE, '1', false],
  ['older', OLDER_PAGE, 0, true],
] as const)('forceUpdate decides if the %s page can be skipped', (_name, kind, forceUpdate, canSkip) => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const { update, push } = openUpdatePage(kind);
  push('UPDATE_DATA', { updateInfo: { url: 'u', forceUpdate } });
  expect([update.canSkip.value, update.notes.value]).toEqual([canSkip, []]);
});

test('a forced update can be skipped if its installer has no address', () => {
  const { update, push } = openUpdatePage();
  push('UPDATE_DATA', { updateInfo: { forceUpdate: 1, content: 'a' } });
  update.download();
  push('UPDATE_ERROR', 'address');
  expect(update.canSkip.value).toBe(true);
});
