/** The page's own storage. Where the browser refuses it, entries last as long as the page. */
export type LocalStore = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

export function localStore(): LocalStore {
  try {
    sessionStorage.setItem('test', 'testValue');
    sessionStorage.removeItem('test');
    return localStorage;
  } catch {
    const entries = new Map<string, string>();
    return {
      getItem: key => entries.get(key) ?? null,
      setItem: (key, value) => void entries.set(key, value),
      removeItem: key => void entries.delete(key),
    };
  }
}
