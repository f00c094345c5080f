/** Who has seen an offer so many times has a client that can't fetch the installer: he gets it with his browser. */
const OPENINGS_BEFORE = 2;

/** The version that was offered last, and how often in a row since the browser was last offered. */
export interface StoredUpdateInfo {
  vc: unknown;
  tryCount: number;
}

/** Every third opening from the fourth on; the count is kept over restarts. */
export function countOpening(
  stored: Partial<StoredUpdateInfo>,
  vc: unknown,
): { needsBrowser: boolean; next: StoredUpdateInfo } {
  const count = stored.vc === vc ? (stored.tryCount ?? 0) : 0;
  const needsBrowser = count > OPENINGS_BEFORE;
  return { needsBrowser, next: { vc, tryCount: needsBrowser ? 1 : count + 1 } };
}
