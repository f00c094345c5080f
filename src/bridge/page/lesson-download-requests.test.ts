import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type DownloadOptions, LessonDownloadRequests } from './lesson-download-requests';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function createDownloads(options: Partial<DownloadOptions> = {}) {
  const sentMessages: [event: string, data: unknown][] = [];
  let push = (_: unknown) => {};
  const downloads = new LessonDownloadRequests(
    {
      send: (event, data) => void sentMessages.push([event, data]),
      listen: listener => {
        push = listener as typeof push;
      },
    },
    { retriesByDefault: false, keepsRequestId: false, ...options },
  );
  const pushResult = (data: object, openCdnRetry?: number) =>
    push({ event: 'return_call', data: { subEvent: 'doneCallback', data }, openCdnRetry });
  return { downloads, sentMessages, pushResult, push: (message: object) => push(message) };
}

test('a failed download is retried four times with growing pauses before the page is told', () => {
  const { downloads, sentMessages, pushResult } = createDownloads();
  const reply = vi.fn();
  downloads.start({ id: '12' }, reply);
  for (const pauseMs of [0, 1000, 5000, 20_000]) {
    pushResult({ id: '12', code: 203 }, 1);
    vi.advanceTimersByTime(pauseMs);
    expect(sentMessages.splice(0).at(-1)).toEqual(['startDownload', { id: '12' }]);
  }
  expect(reply).not.toHaveBeenCalled();
  pushResult({ id: '12', code: 203 }, 1);
  expect(reply).toHaveBeenCalledExactlyOnceWith({ id: '12', code: 203 });
});

test.each([
  ['lesson that makes progress between its failures is retried without limit', 2, 11, 0],
  ['single file is given up after five attempts, whatever progress it makes', 0, 5, 1],
])('a %s', (_, type, startCount, failureCount) => {
  const { downloads, sentMessages, pushResult, push } = createDownloads();
  const reply = vi.fn();
  downloads.start({ id: '12', type }, reply);
  for (let attempt = 0; attempt < 10 && !reply.mock.calls.some(([{ code }]) => code === 203); attempt++) {
    push(progressPush);
    pushResult({ id: '12', code: 203 }, 1);
    vi.runAllTimers();
  }
  expect(sentMessages.filter(([event]) => event === 'startDownload')).toHaveLength(startCount);
  expect(reply.mock.calls.filter(([{ code }]) => code === 203)).toHaveLength(failureCount);
});

test('a failed download can be paused before it is retried, and then is not', async () => {
  const { downloads, sentMessages, pushResult, push } = createDownloads({ retriesByDefault: true });
  const [onReply, onPaused] = [vi.fn(), vi.fn()];
  downloads.start({ id: '12' }, onReply);
  pushResult({ id: '12', code: 203 });
  downloads.stop('12', onPaused);
  // The page may wait for this call, and change what it shows only then.
  await Promise.resolve();
  expect(onPaused).not.toHaveBeenCalled();
  vi.runAllTimers();
  expect(onPaused).toHaveBeenCalledExactlyOnceWith({ code: 200, id: '12' });
  expect(sentMessages.at(-1)).toEqual(['stopDownload', { id: '12' }]);
  // A retry may have begun just before.
  push(progressPush);
  expect(onReply).not.toHaveBeenCalled();
  push(stopPush);
  // Another page has continued the download.
  push(progressPush);
  expect(onReply).toHaveBeenCalledOnce();
});

const progressPush = {
  event: 'return_call',
  data: { subEvent: 'progressCallback', data: { id: '12', code: 200 } },
};
const stopPush = {
  event: 'return_call',
  data: { subEvent: 'stopCallback', data: { id: '12', code: 200 } },
};

test('a lesson that is paused and continued before its download began does not report a pause', () => {
  const { downloads } = createDownloads();
  const onPaused = vi.fn();
  downloads.start({ id: '12' }, vi.fn());
  downloads.stop('12', onPaused);
  downloads.start({ id: '12' }, vi.fn());
  expect(onPaused).not.toHaveBeenCalled();
});

test.each([
  ['is being downloaded', progressPush],
  ['has failed', { event: 'return_call', data: { subEvent: 'doneCallback', data: { id: '12', code: 203 } } }],
])('a pause of a lesson that %s is reported once, also if the lesson is continued at once', (_, message) => {
  const { downloads, push } = createDownloads({ retriesByDefault: true });
  const onPaused = vi.fn();
  downloads.start({ id: '12' }, vi.fn());
  push(message);
  downloads.stop('12', onPaused);
  downloads.start({ id: '12' }, vi.fn());
  expect(onPaused).toHaveBeenCalledExactlyOnceWith({ id: '12', code: 200 });
  vi.runAllTimers();
  push(stopPush);
  expect(onPaused).toHaveBeenCalledOnce();
});

test('two requests for notes at the same time each get their own answer', () => {
  const { downloads, sentMessages, pushResult } = createDownloads();
  const replies = [vi.fn(), vi.fn()];
  for (const reply of replies) downloads.downloadNotes({}, reply);
  const ids = sentMessages.map(([, data]) => (data as { _nid: string })._nid);
  pushResult({ _nid: ids[1], code: 200 });
  expect(replies.map(reply => reply.mock.calls.length)).toEqual([0, 1]);
});
