import { normalize } from 'node:path';
import { fileURLToPath } from 'node:url';
import { addressMap } from '../../shell/network/address-map';

/** A path as the platform writes it, also from a file's address; what is no path comes back unchanged. */
export function pathStrFormat<T>(path: T): T | string {
  if (typeof path !== 'string') return path;
  try {
    // In `location`, a page from the disk finds the engine's form of its address.
    const address = addressMap.fromEngine(path);
    return /^file:/i.test(address) ? fileURLToPath(address.replaceAll('\\', '/')) : normalize(path);
  } catch {
    return path;
  }
}
