import { expect, test } from 'vitest';
import { IDLE_TIME_SCRIPT } from './idle-time';

test('a page at rest gets idle time, though the browser has some only after a picture, and not after each', async () => {
  let pictureCount = 0;
  const waitingCallbacks: ((time: string) => void)[] = [];
  const window = {
    setTimeout,
    requestIdleCallback: (callback: (time: string) => void) => waitingCallbacks.push(callback),
    requestAnimationFrame: (callback: () => void) =>
      setTimeout(() => {
        callback();
        pictureCount += 1;
        if (pictureCount > 3) for (const run of waitingCallbacks.splice(0)) run('idle');
      }),
  };
  new Function('window', IDLE_TIME_SCRIPT)(window);
  expect(await new Promise(done => window.requestIdleCallback(done))).toBe('idle');
});
