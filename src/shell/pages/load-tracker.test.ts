import { expect, test, vi } from 'vitest';
import { type LoadListener, LoadTracker } from './load-tracker';

test.each(['has loaded', 'has begun a download'])(
  'a document that the engine announces late, when it %s, is no failed load',
  async progress => {
    const events: string[] = [];
    const listener = new Proxy({} as LoadListener, { get: (_, name: string) => () => events.push(name) });
    const tracker = new LoadTracker(listener);
    const failed = vi.fn();
    tracker.started('1', 'https://h/lesson');
    const outcome = tracker.outcome('1').catch(failed);
    tracker.domReady('1');
    if (progress === 'has loaded') tracker.finished('1');
    tracker.stopped();
    tracker.committed('1', 'https://h/lesson');
    await outcome;
    expect(failed).not.toHaveBeenCalled();
    expect(events).toEqual(['onStarted', 'onCommitted', 'onDomReady', 'onFinished', 'onStopped']);
  },
);
