import { expect, onTestFinished, test, vi } from 'vitest';
import { Events } from '../../vocabulary/emitter';
import type { EngineSession } from '../engine/session';
import { OpenFrames } from './open-frames';

function followFrames() {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const events = new Events<Record<string, [object]>>();
  const session = Object.assign(events, { target: { id: 'page' }, onClosed: () => {} });
  const frames = new OpenFrames();
  frames.follow(session as unknown as EngineSession);
  const show = (id: string, parentId?: string) =>
    events.emit('Page.frameNavigated', { frame: { id, parentId, url: `https://${id}.test/` } });
  return { events, frames, show };
}

test('the frames of a page that was left are forgotten, and those of the next page are not', () => {
  const { frames, show } = followFrames();
  show('page', 'window');
  show('old', 'page');
  show('deeper', 'old');
  show('page', 'window');
  show('next', 'page');
  const knownIds = () => ['page', 'old', 'deeper', 'next'].filter(id => frames.urlOf(id) !== '');
  // A page that was left may still send requests for a moment.
  expect(knownIds()).toEqual(['page', 'old', 'deeper', 'next']);
  vi.runAllTimers();
  expect(knownIds()).toEqual(['page', 'next']);
});

test("a page's last requests are known as its own when its frame shows the next page", () => {
  const { events, frames } = followFrames();
  const show = (url: string, processId: string) => {
    events.emit('Page.frameNavigated', { frame: { id: 'page', parentId: 'window', url } });
    // The next page's own first requests may be paused before this.
    const urlsBefore = frames.findFormerUrlsForRequest('page', `${processId}.1`);
    events.emit('Network.requestWillBeSent', { requestId: `${processId}.1` });
    return [urlsBefore, frames.findFormerUrlsForRequest('page', `${processId}.2`)];
  };
  const noUrls = [[], []];
  expect(show('https://stranger.test/', '7')).toEqual(noUrls);
  events.emit('Page.frameAttached', { frameId: 'inner', parentFrameId: 'page' });
  expect(show('chrome-error://chromewebdata/', '8')).toEqual(noUrls);
  expect(show('data:text/html,wait', '8')).toEqual(noUrls);
  expect(show('https://pay.school.test/', '8')).toEqual(noUrls);
  expect(show('https://school.test/', '8')).toEqual(noUrls);
  expect(['page', 'inner'].map(id => frames.findFormerUrlsForRequest(id, '7.3'))).toEqual([
    ['https://stranger.test/'],
    ['https://stranger.test/'],
  ]);
});
