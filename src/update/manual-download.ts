/**
 * If a student has seen an offer more often than this, the client seems unable to download the installer. Then the
 * student is told to download it with a browser.
 */
const OPENINGS_BEFORE_BROWSER = 2;

/** The version that was offered last, and how often in a row since the browser was last offered. */
export interface StoredUpdateInfo {
  vc: unknown;
  tryCount: number;
}

/** Counts an opening of the offer, also over restarts. The browser is needed at every third one from the fourth on. */
export function countOfferOpening(
  storedInfo: Partial<StoredUpdateInfo>,
  vc: unknown,
): { needsBrowser: boolean; nextInfo: StoredUpdateInfo } {
  const count = storedInfo.vc === vc ? (storedInfo.tryCount ?? 0) : 0;
  const needsBrowser = count > OPENINGS_BEFORE_BROWSER;
  return { needsBrowser, nextInfo: { vc, tryCount: needsBrowser ? 1 : count + 1 } };
}
