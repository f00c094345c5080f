import { localData } from '../../base/store/local-data';
import { LocalDataKey } from '../../vocabulary';

/** A bundle that has failed so often is not tried again. */
const MOST = 3;

/** How often something has gone wrong with each bundle, by its file name. */
class BundleCount {
  constructor(private readonly key: LocalDataKey) {}

  private get all(): Record<string, number> {
    return (localData.get(this.key) ?? {}) as Record<string, number>;
  }

  of(name: string): number {
    return Object.hasOwn(this.all, name) ? this.all[name]! : 0;
  }

  add(name: string): void {
    localData.set(this.key, { ...this.all, [name]: this.of(name) + 1 });
  }

  clear(): void {
    localData.set(this.key, {});
  }
}

/** It could not be put in place. */
export const bundleFailures = new BundleCount(LocalDataKey.HOT_UPDATE_FAILURES);
/** It was fetched for this version, which would not ask again if what the bundle brings worked and were newer. */
export const bundlesFetched = new BundleCount(LocalDataKey.HOT_UPDATES_FETCHED);

export const isGivenUp = (name: string): boolean =>
  [bundleFailures, bundlesFetched].some(count => count.of(name) >= MOST);
