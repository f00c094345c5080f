import { expect, test } from 'vitest';
import { countOfferOpening, type StoredUpdateInfo } from './manual-download';

test('the fourth offer of the same version leads to the browser, and then every third one', () => {
  let storedInfo: Partial<StoredUpdateInfo> = { vc: 299, tryCount: 3 };
  const openings = Array.from({ length: 7 }, () => {
    const { needsBrowser, nextInfo } = countOfferOpening(storedInfo, 300);
    storedInfo = nextInfo;
    return needsBrowser;
  });
  expect(openings).toEqual([false, false, false, true, false, false, true]);
});
