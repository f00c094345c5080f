import { expect, test } from 'vitest';
import { BRING_IDLE_TIME } from './idle-time';

test('a page at rest gets idle time, though the browser has some only after a picture, and not after each', async () => {
  let pictures = 0;
  const waiting: ((time: string) => void)[] = [];
  const window = {
    setTimeout,
    requestIdleCallback: (callback: (time: string) => void) => waiting.push(callback),
    requestAnimationFrame: (callback: () => void) =>
      setTimeout(() => {
        callback();
        pictures += 1;
        if (pictures > 3) for (const run of waiting.splice(0)) run('idle');
      }),
  };
  new Function('window', BRING_IDLE_TIME)(window);
  expect(await new Promise(done => window.requestIdleCallback(done))).toBe('idle');
});
