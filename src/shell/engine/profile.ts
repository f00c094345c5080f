import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { EngineRecord } from './session';

/** Makes the browser's folder ready for a start; only the holder of the client's lock may call it. */
export function prepareProfile(profile: string, preferences: EngineRecord, localState: EngineRecord): void {
  mkdirSync(profile, { recursive: true });
  // Lock files that a killed browser or a copied folder has left. The browser would show a question instead of
  // starting.
  for (const name of ['SingletonLock', 'SingletonCookie', 'SingletonSocket']) {
    rmSync(join(profile, name), { force: true });
  }
  mergeInto(join(profile, 'Default', 'Preferences'), preferences);
  mergeInto(join(profile, 'Local State'), localState);
}

function mergeInto(file: string, values: EngineRecord): void {
  const before = readJsonRecord(file);
  const after = merged(before, values);
  if (JSON.stringify(before) === JSON.stringify(after)) return;
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify(after));
}

function readJsonRecord(file: string): EngineRecord {
  if (!existsSync(file)) return {};
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    // The browser itself starts afresh with a damaged file.
    return {};
  }
}

const isRecord = (value: unknown): value is EngineRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export function merged(base: EngineRecord, changes: EngineRecord): EngineRecord {
  const result = { ...base };
  for (const [key, value] of Object.entries(changes)) {
    result[key] = isRecord(value) && isRecord(base[key]) ? merged(base[key], value) : value;
  }
  return result;
}
