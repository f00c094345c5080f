import { expect, test } from 'vitest';
import { IDLE_TIME_SCRIPT } from './idle-time';

test('a page at rest gets idle time, though the browser has some only after a picture, and not after each', async () => {
  let pictures = 0;
  const waitingCallbacks: ((time: string) => void)[] = [];
  const window = {
    setTimeout,
    requestIdleCallback: (callback: (time: string) => void) => waitingCallbacks.push(callback),
    requestAnimationFrame: (callback: () => void) =>
      setTimeout(() => {
        callback();
        pictures += 1;
        if (pictures > 3) for (const run of waitingCallbacks.splice(0)) run('idle');
      }),
  };
  new Function('window', IDLE_TIME_SCRIPT)(window);
  expect(await new Promise(done => window.requestIdleCallback(done))).toBe('idle');
});
