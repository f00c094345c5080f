import { expect, test, vi } from 'vitest';
import { FakeWindow } from '../../../test/support/fake-shell';
import { ask } from './question';
import { openPage } from './room-reveal';

vi.mock('../../shell', async () => (await import('../../../test/support/fake-shell')).fakeShell);
vi.mock('./question', () => ({ ask: vi.fn(async () => false) }));

test.each([
  ['ends without a document leaves the student in his class', true, 0],
  ['never ends asks him what to do', false, 1],
])('a load of the classroom that %s', async (_what, ends, questions) => {
  vi.useFakeTimers();
  vi.mocked(ask).mockClear();
  const window = new FakeWindow();
  const { page } = window;
  // It shows something, and is no error page.
  vi.spyOn(page, 'executeJavaScript').mockImplementation(async code => !code.includes('responseStatus'));
  const opened = openPage({ window, isUnderway: true, load: async () => true });
  if (ends) page.emit('did-stop-loading');
  await vi.advanceTimersByTimeAsync(60_000);
  await opened;
  expect(ask).toHaveBeenCalledTimes(questions);
  vi.useRealTimers();
});
