import { localData } from '../../base/store/local-data';
import { LocalDataKey } from '../../vocabulary';

/** A bundle that has failed so often is not tried again. */
const MOST = 3;

/** How often each bundle has failed, by its file name. */
const all = () => (localData.get(LocalDataKey.HOT_UPDATE_FAILURES) ?? {}) as Record<string, number>;

export const bundleFailures = {
  of: (name: string): number => (Object.hasOwn(all(), name) ? all()[name]! : 0),
  isGivenUp: (name: string): boolean => bundleFailures.of(name) >= MOST,
  add: (name: string): void =>
    localData.set(LocalDataKey.HOT_UPDATE_FAILURES, { ...all(), [name]: bundleFailures.of(name) + 1 }),
  clear: (): void => localData.set(LocalDataKey.HOT_UPDATE_FAILURES, {}),
};
