import { normalize } from 'node:path';
import { fileURLToPath } from 'node:url';

/** A path as the platform writes it, also from a file's address; what is no path comes back unchanged. */
export function pathStrFormat<T>(path: T): T | string {
  if (typeof path !== 'string') return path;
  try {
    return /^file:/i.test(path) ? fileURLToPath(path.replaceAll('\\', '/')) : normalize(path);
  } catch {
    return path;
  }
}
