import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parseJson } from '../../vocabulary/parse-json';
import { readTextSync, renameSync } from '../tools/held-files';

/** Makes the browser's folder ready for a start; only the holder of the client's lock may call it. */
export function prepareProfile(
  profileFolder: string,
  preferences: Record<string, unknown>,
  localState: Record<string, unknown>,
): void {
  mkdirSync(profileFolder, { recursive: true });
  // Lock files that a killed browser or a copied folder has left. The browser would show a question instead of
  // starting.
  for (const name of ['SingletonLock', 'SingletonCookie', 'SingletonSocket']) {
    rmSync(join(profileFolder, name), { force: true });
  }
  mergeInto(join(profileFolder, 'Default', 'Preferences'), preferences);
  mergeInto(join(profileFolder, 'Local State'), localState);
}

/** On Windows, "Local State" has the key to all cookies. So it is replaced in one step, and never while it is locked. */
function mergeInto(path: string, values: Record<string, unknown>): void {
  const currentValues = readJsonRecord(path);
  const newValues = mergeRecords(currentValues, values);
  if (JSON.stringify(currentValues) === JSON.stringify(newValues)) return;
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(`${path}.new`, JSON.stringify(newValues), { flush: true });
  renameSync(`${path}.new`, path);
}

/** Empty for a damaged file, with which the browser itself starts afresh. Fails for one that another program has locked. */
function readJsonRecord(path: string): Record<string, unknown> {
  try {
    const value: unknown = existsSync(path) && parseJson(readTextSync(path), {});
    return isRecord(value) ? value : {};
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EIO') return {};
    throw error;
  }
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export function mergeRecords(
  base: Record<string, unknown>,
  changes: Record<string, unknown>,
): Record<string, unknown> {
  const result = { ...base };
  for (const [key, value] of Object.entries(changes)) {
    result[key] = isRecord(value) && isRecord(base[key]) ? mergeRecords(base[key], value) : value;
  }
  return result;
}
