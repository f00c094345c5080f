import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parseJson } from '../../vocabulary/parse-json';
import { readTextSync, renameSync } from '../tools/held-files';

/** Makes the browser's folder ready for a start; only the holder of the client's lock may call it. */
export function prepareProfile(
  profile: string,
  preferences: Record<string, unknown>,
  localState: Record<string, unknown>,
): void {
  mkdirSync(profile, { recursive: true });
  // Lock files that a killed browser or a copied folder has left. The browser would show a question instead of
  // starting.
  for (const name of ['SingletonLock', 'SingletonCookie', 'SingletonSocket']) {
    rmSync(join(profile, name), { force: true });
  }
  mergeInto(join(profile, 'Default', 'Preferences'), preferences);
  mergeInto(join(profile, 'Local State'), localState);
}

/** On Windows, "Local State" has the key to all cookies. So it is replaced in one step, and never while it is locked. */
function mergeInto(file: string, values: Record<string, unknown>): void {
  const before = readJsonRecord(file);
  const after = merged(before, values);
  if (JSON.stringify(before) === JSON.stringify(after)) return;
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(`${file}.new`, JSON.stringify(after), { flush: true });
  renameSync(`${file}.new`, file);
}

/** Empty for a damaged file, with which the browser itself starts afresh. Fails for one that another program has locked. */
function readJsonRecord(file: string): Record<string, unknown> {
  try {
    const value: unknown = existsSync(file) && parseJson(readTextSync(file), {});
    return isRecord(value) ? value : {};
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EIO') return {};
    throw error;
  }
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export function merged(
  base: Record<string, unknown>,
  changes: Record<string, unknown>,
): Record<string, unknown> {
  const result = { ...base };
  for (const [key, value] of Object.entries(changes)) {
    result[key] = isRecord(value) && isRecord(base[key]) ? merged(base[key], value) : value;
  }
  return result;
}
