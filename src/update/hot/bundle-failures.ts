import { localData } from '../../base/store/local-data';
import { LocalDataKey } from '../../vocabulary';
import { fileNameOf, removeQuery } from './resources';

/** A bundle that has failed so often is not tried again. */
const MAX_ATTEMPTS = 3;

/** How often something has gone wrong with each bundle, by its name. */
class BundleCount {
  constructor(private readonly key: LocalDataKey) {}

  private get counts(): Record<string, number> {
    return (localData.get(this.key) ?? {}) as Record<string, number>;
  }

  countOf(name: string): number {
    return Object.hasOwn(this.counts, name) ? this.counts[name]! : 0;
  }

  add(name: string): void {
    localData.set(this.key, { ...this.counts, [name]: this.countOf(name) + 1 });
  }

  clear(): void {
    localData.set(this.key, {});
  }
}

/** Counts how often a bundle could not be put in place, by the name of its file. */
export const bundleFailures = new BundleCount(LocalDataKey.HOT_UPDATE_FAILURES);
/**
 * Counts how often this version of the client has downloaded a bundle. If the bundle brought a newer version that
 * works, this version would not run any more, and would not ask again. Counted by address: a service may call all its
 * bundles "update.zip", and the next one may be the repaired one.
 */
export const bundleDownloads = new BundleCount(LocalDataKey.HOT_UPDATES_FETCHED);

export const isGivenUp = (url: string): boolean =>
  bundleFailures.countOf(fileNameOf(url)) >= MAX_ATTEMPTS ||
  bundleDownloads.countOf(removeQuery(url)) >= MAX_ATTEMPTS;
