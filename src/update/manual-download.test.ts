import { expect, test } from 'vitest';
import { countOpening, type StoredUpdateInfo } from './manual-download';

test('the fourth offer of the same version leads to the browser, and then every third one', () => {
  let stored: Partial<StoredUpdateInfo> = { vc: 299, tryCount: 3 };
  const openings = Array.from({ length: 7 }, () => {
    const { needsBrowser, next } = countOpening(stored, 300);
    stored = next;
    return needsBrowser;
  });
  expect(openings).toEqual([false, false, false, true, false, false, true]);
});
