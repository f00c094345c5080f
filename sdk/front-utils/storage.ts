import { parseJson } from '../../src/vocabulary/parse-json';

/** The page's storage, with a namespace before each key. Without a storage, nothing is kept. */
class NamedStorage {
  constructor(
    private readonly namespace: string,
    private readonly storage: Storage | undefined,
  ) {}

  setItem(key: string, value: unknown): void {
    this.storage?.setItem(this.namespace + key, textOf(value));
  }
  getItem(key: string): string | null | undefined {
    return this.storage?.getItem(this.namespace + key);
  }
  /** Returns the removed value. */
  removeItem(key: string): unknown {
    const text = this.getItem(key);
    this.storage?.removeItem(this.namespace + key);
    return text && parseJson<unknown>(text, text);
  }
  /** Removes everything, the keys of other namespaces too. */
  clear(): void {
    this.storage?.clear();
  }
}

function textOf(value: unknown): string {
  if (typeof value === 'object' && value !== null) {
    try {
      return JSON.stringify(value);
    } catch {
      return 'undefined';
    }
  }
  return ['number', 'string', 'boolean'].includes(typeof value) ? String(value) : '';
}

/** Undefined on servers, and in sandboxed frames, where reading the property throws. */
function storageOf(name: 'sessionStorage' | 'localStorage'): Storage | undefined {
  try {
    return globalThis[name];
  } catch {
    return undefined;
  }
}

export class SessionStorage extends NamedStorage {
  constructor(namespace: string) {
    super(namespace, storageOf('sessionStorage'));
  }
}
export class LocalStorage extends NamedStorage {
  constructor(namespace: string) {
    super(namespace, storageOf('localStorage'));
  }
}
