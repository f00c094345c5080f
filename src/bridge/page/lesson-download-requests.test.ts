import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type DownloadOptions, LessonDownloadRequests } from './lesson-download-requests';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function start(options: Partial<DownloadOptions> = {}) {
  const sent: [event: string, data: unknown][] = [];
  let push = (_: unknown) => {};
  const downloads = new LessonDownloadRequests(
    {
      send: (event, data) => void sent.push([event, data]),
      listen: listener => {
        push = listener as typeof push;
      },
    },
    { retriesByDefault: false, keepsRequestId: false, ...options },
  );
  const pushResult = (data: object, openCdnRetry?: number) =>
    push({ event: 'return_call', data: { subEvent: 'doneCallback', data }, openCdnRetry });
  return { downloads, sent, pushResult, push: (message: object) => push(message) };
}

test('a failed download is retried four times with growing pauses before the page is told', () => {
  const { downloads, sent, pushResult } = start();
  const reply = vi.fn();
  downloads.start({ id: '12' }, reply);
  for (const pause of [0, 1000, 5000, 20_000]) {
    pushResult({ id: '12', code: 203 }, 1);
    vi.advanceTimersByTime(pause);
    expect(sent.splice(0).at(-1)).toEqual(['startDownload', { id: '12' }]);
  }
  expect(reply).not.toHaveBeenCalled();
  pushResult({ id: '12', code: 203 }, 1);
  expect(reply).toHaveBeenCalledExactlyOnceWith({ id: '12', code: 203 });
});

test.each([
  ['lesson that makes progress between its failures is retried without limit', 2, 11, 0],
  ['single file is given up after five attempts, whatever progress it makes', 0, 5, 1],
])('a %s', (_, type, starts, failures) => {
  const { downloads, sent, pushResult, push } = start();
  const reply = vi.fn();
  downloads.start({ id: '12', type }, reply);
  for (let failure = 0; failure < 10 && !reply.mock.calls.some(([{ code }]) => code === 203); failure++) {
    push(progress);
    pushResult({ id: '12', code: 203 }, 1);
    vi.runAllTimers();
  }
  expect(sent.filter(([event]) => event === 'startDownload')).toHaveLength(starts);
  expect(reply.mock.calls.filter(([{ code }]) => code === 203)).toHaveLength(failures);
});

test('a failed download is not retried after the student has stopped it', () => {
  const { downloads, sent, pushResult } = start({ retriesByDefault: true });
  downloads.start({ id: '12' }, vi.fn());
  pushResult({ id: '12', code: 203 });
  downloads.stop('12');
  vi.runAllTimers();
  expect(sent.at(-1)).toEqual(['stopDownload', { id: '12' }]);
});

const progress = {
  event: 'return_call',
  data: { subEvent: 'progressCallback', data: { id: '12', code: 200 } },
};

test('a lesson that is paused and continued before its download began does not report a pause', () => {
  const { downloads } = start();
  const paused = vi.fn();
  downloads.start({ id: '12' }, vi.fn());
  downloads.stop('12', paused);
  downloads.start({ id: '12' }, vi.fn());
  expect(paused).not.toHaveBeenCalled();
});

test('a pause is reported only once if the lesson is continued before the pause was confirmed', () => {
  const { downloads, push } = start();
  const paused = vi.fn();
  downloads.start({ id: '12' }, vi.fn());
  push(progress);
  downloads.stop('12', paused);
  downloads.start({ id: '12' }, vi.fn());
  expect(paused).toHaveBeenCalledExactlyOnceWith({ id: '12', code: 200 });
  push({ event: 'return_call', data: { subEvent: 'stopCallback', data: { id: '12', code: 200 } } });
  expect(paused).toHaveBeenCalledOnce();
});

test('two requests for notes at the same time each get their own answer', () => {
  const { downloads, sent, pushResult } = start();
  const replies = [vi.fn(), vi.fn()];
  for (const reply of replies) downloads.downloadNotes({}, reply);
  const ids = sent.map(([, data]) => (data as { _nid: string })._nid);
  pushResult({ _nid: ids[1], code: 200 });
  expect(replies.map(reply => reply.mock.calls.length)).toEqual([0, 1]);
});
