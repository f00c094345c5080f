/**
 * The persisted data as one document of nested records, with the rules that every process shares. Pages build their
 * mirror from this class, so it imports nothing of the main process.
 */
import type { StoreChange, StoreRecord } from '../../vocabulary/contracts/store';
import { EmptyValueMap } from '../../vocabulary/stored-keys';

export interface KeyValueStore {
  get(key: string): unknown;
  set(key: string, value?: unknown): void;
  del(key: string): void;
}

/** Names that would reach an object's inner workings instead of its data. */
const FORBIDDEN_NAMES = new Set(['__proto__', 'constructor', 'prototype']);

const isRecordOrList = (value: unknown): value is StoreRecord => typeof value === 'object' && value !== null;

/** "a.b.c" is member c of member b of entry a; nothing for a key that names no data. */
function pathOf(key: string): string[] | undefined {
  const path = key.split('.');
  return path.some(name => FORBIDDEN_NAMES.has(name)) ? undefined : path;
}

/**
 * Whether a record can take a member of this name. A list takes only the places that it has and the next one: a list
 * with a length of four billion could never be written to the file, and nor could the document that holds it.
 */
const canHold = (record: StoreRecord, name: string): boolean =>
  !Array.isArray(record) || (/^\d+$/.test(name) && Number(name) <= record.length);

/**
 * How many records may lie in each other. With some thousands the file could no longer be written, nor could pages read
 * their copies.
 */
const MAX_DEPTH = 1000;
const isNestedWithin = (levels: number, value: unknown): boolean =>
  levels >= 0 &&
  (!isRecordOrList(value) || Object.values(value).every(member => isNestedWithin(levels - 1, member)));

/** A copy of the value as it will be after a restart. Later changes to the original don't reach the store. */
function toStored(value: unknown): unknown {
  if (value === undefined) return EmptyValueMap.UNDEFINED;
  if (value === null) return EmptyValueMap.NULL;
  if (typeof value === 'string' || typeof value === 'boolean') return value;
  const text = JSON.stringify(value);
  return text === undefined ? EmptyValueMap.UNDEFINED : JSON.parse(text);
}

/** Completes a change, since pages can send anything. A "set" without a value would make the file unreadable. */
function completeChange(change: StoreChange): StoreChange {
  const key = String(change.key);
  if (change.action !== 'set') return { ...change, key };
  return { ...change, key, value: change.value ?? toStored(change.value) };
}

function fromStored(value: unknown): unknown {
  if (value === EmptyValueMap.UNDEFINED) return undefined;
  if (value === EmptyValueMap.NULL) return null;
  return copy(value);
}

function copy(value: unknown): unknown {
  if (!isRecordOrList(value)) return value;
  if (Array.isArray(value)) return value.map(copy);
  const result: StoreRecord = {};
  for (const name of Object.keys(value)) if (name !== '__proto__') result[name] = copy(value[name]);
  return result;
}

export class StoreDocument implements KeyValueStore {
  private readonly listeners = new Set<(change: StoreChange) => void>();

  constructor(private root: StoreRecord = {}) {}

  get(key: string): unknown {
    const path = pathOf(String(key));
    if (!path) return undefined;
    let value: unknown = this.root;
    for (const name of path) {
      if (!isRecordOrList(value) || !Object.hasOwn(value, name)) return undefined;
      value = value[name];
    }
    return fromStored(value);
  }

  set(key: string, value?: unknown): void {
    try {
      this.apply({ action: 'set', key, value: toStored(value) });
    } catch (error) {
      // Too deep or too large to be copied: not stored, like any value that doesn't fit.
      if (!(error instanceof RangeError)) throw error;
    }
  }

  del(key: string): void {
    this.apply({ action: 'del', key });
  }

  /** Repeats a change of another copy; listeners hear it like any other. */
  apply(rawChange: StoreChange): void {
    const change = completeChange(rawChange);
    const path = pathOf(change.key);
    if (!path || !isNestedWithin(MAX_DEPTH - path.length, change.value)) return;
    const memberName = path.pop()!;
    const parent = this.findParent(path, change.action === 'set');
    if (!parent || !canHold(parent, memberName)) return;
    if (change.action === 'set') parent[memberName] = change.value;
    else if (change.action === 'del' && Object.hasOwn(parent, memberName)) delete parent[memberName];
    else return;
    for (const listener of [...this.listeners]) listener(change);
  }

  /** Calls the listener after every write. Returns a function that removes it. */
  onChange(listener: (change: StoreChange) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** The whole document in stored form: what a mirror starts from. To be read only. */
  toJSON(): StoreRecord {
    return this.root;
  }

  protected load(root: StoreRecord): void {
    this.root = root;
  }

  private findParent(path: string[], createsMissing: boolean): StoreRecord | undefined {
    let record = this.root;
    for (const name of path) {
      const member = Object.hasOwn(record, name) ? record[name] : undefined;
      if (isRecordOrList(member)) record = member;
      else if (createsMissing && canHold(record, name)) record = record[name] = {} as StoreRecord;
      else return undefined;
    }
    return record;
  }
}
