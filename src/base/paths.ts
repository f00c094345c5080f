import { normalize } from 'node:path';
import { fileURLToPath } from 'node:url';

/** A path as the platform writes it, also from a file address; what can't be read as a path stays as it is. */
export function pathStrFormat(path: string): string {
  try {
    return path.startsWith('file:') ? fileURLToPath(path) : normalize(path);
  } catch {
    return path;
  }
}
