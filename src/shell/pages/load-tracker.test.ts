import { expect, test, vi } from 'vitest';
import { type LoadListener, LoadTracker } from './load-tracker';

test.each(['has loaded', 'has begun a download'])(
  'a document that the engine announces late, when it %s, is no failed load',
  async progress => {
    const events: string[] = [];
    const listener = new Proxy({} as LoadListener, { get: (_, name: string) => () => events.push(name) });
    const tracker = new LoadTracker(listener);
    const onFailure = vi.fn();
    tracker.handleStart('1', 'https://h/lesson');
    const whenSettled = tracker.whenLoaded('1').catch(onFailure);
    tracker.handleDomReady('1');
    if (progress === 'has loaded') tracker.handleFinish('1');
    tracker.handleStop();
    tracker.handleCommit('1', 'https://h/lesson');
    await whenSettled;
    expect(onFailure).not.toHaveBeenCalled();
    expect(events).toEqual(['onStarted', 'onCommitted', 'onDomReady', 'onFinished', 'onStopped']);
  },
);
