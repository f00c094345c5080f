import { expect, test, vi } from 'vitest';
import { useUpdate } from './update-state';

function withFlow() {
  const listeners = new Map<string, (value: unknown) => void>();
  const sent: unknown[][] = [];
  const update = useUpdate({
    send: (...message) => void sent.push(message),
    on: (channel, listener) => void listeners.set(channel, listener),
  });
  return { update, sent, push: (channel: string, value?: unknown) => listeners.get(channel)?.(value) };
}

test('offers, downloads, fails and tries again', () => {
  const { update, sent, push } = withFlow();
  push('UPDATE_DATA', { updateInfo: { url: 'u', content: 'a-#b-#c', forceUpdate: 0 } });
  expect(update.notes.value).toEqual(['1.a', '2.b', '3.c']);
  expect(update.maySkip.value).toBe(true);
  update.download();
  push('UPDATE_PERCENT', 12.5);
  expect([update.step.value, update.percent.value, update.maySkip.value]).toEqual([
    'downloading',
    12.5,
    false,
  ]);
  push('UPDATE_ERROR');
  expect([update.step.value, update.percent.value]).toEqual(['failed', 0]);
  update.downloadInBrowser(true);
  update.download();
  expect(sent).toEqual([
    ['UPDATE_PAGE_FINISH', undefined],
    ['UPDATE_DOWNING', undefined],
    ['MANUAL_DOWNLOAD', { url: 'u', retry: true }],
    ['UPDATE_DOWNING', undefined],
  ]);
});

test('a forced update cannot be skipped, missing notes leave the page usable', () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const { update, push } = withFlow();
  push('UPDATE_DATA', { updateInfo: { url: 'u', forceUpdate: '1' } });
  expect([update.maySkip.value, update.notes.value]).toEqual([false, []]);
});
