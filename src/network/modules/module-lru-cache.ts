/** For each module a few entries under text keys; beyond its capacity the entry that was longest unused leaves. */
interface ModuleEntries {
  capacity: number;
  /** Least recently used first. */
  entries: Map<string, string[]>;
}

export interface ModuleLRUCache {
  /** The first put of a module fixes its capacity. */
  put(moduleName: string, key: string, value: string[], capacity?: number): void;
  get(moduleName: string, key: string): string[] | undefined;
  remove(moduleName: string, key: string): void;
  /** Takes out the least recently used entry and returns its key. */
  pop(moduleName: string): string | undefined;
  getLocalKeys(moduleName: string): string[];
  size(moduleName: string): number;
}

export function createModuleLRUCache(modules = new Map<string, ModuleEntries>()): ModuleLRUCache {
  const cache: ModuleLRUCache = {
    put(moduleName, key, value, capacity = 1) {
      const module = modules.get(moduleName) ?? { capacity, entries: new Map() };
      modules.set(moduleName, module);
      module.entries.delete(key);
      module.entries.set(key, value);
      if (module.entries.size > module.capacity) cache.pop(moduleName);
    },
    get(moduleName, key) {
      const entries = modules.get(moduleName)?.entries;
      if (!entries) return [];
      const value = entries.get(key);
      if (value && entries.delete(key)) entries.set(key, value);
      return value;
    },
    remove(moduleName, key) {
      modules.get(moduleName)?.entries.delete(key);
    },
    pop(moduleName) {
      const [oldest] = cache.getLocalKeys(moduleName);
      if (oldest !== undefined) cache.remove(moduleName, oldest);
      return oldest;
    },
    getLocalKeys: moduleName => [...(modules.get(moduleName)?.entries.keys() ?? [])],
    size: moduleName => modules.get(moduleName)?.entries.size ?? 0,
  };
  return cache;
}

const sharedCache = createModuleLRUCache();

/** One store for the whole process. */
export const getModuleLRUCache = (): ModuleLRUCache => sharedCache;
