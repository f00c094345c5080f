import { expect, onTestFinished, test, vi } from 'vitest';
import { Events } from '../../vocabulary/emitter';
import type { EngineSession } from '../engine/session';
import { OpenFrames } from './open-frames';

test('the frames of a page that was left are forgotten, and those of the next page are not', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const events = new Events<Record<string, [object]>>();
  const session = Object.assign(events, { target: { id: 'page' }, onClosed: () => {} });
  const frames = new OpenFrames();
  frames.follow(session as unknown as EngineSession);
  const show = (id: string, parentId?: string) =>
    events.emit('Page.frameNavigated', { frame: { id, parentId, url: `https://${id}.test/` } });
  show('page', 'window');
  show('old', 'page');
  show('deeper', 'old');
  show('page', 'window');
  show('next', 'page');
  const shown = () => ['page', 'old', 'deeper', 'next'].filter(id => frames.urlOf(id) !== '');
  // A page that was left may still send requests for a moment.
  expect(shown()).toEqual(['page', 'old', 'deeper', 'next']);
  vi.runAllTimers();
  expect(shown()).toEqual(['page', 'next']);
});
