/** The few globals that page code reads when it loads, for unit tests outside a browser. */
import { vi } from 'vitest';

export function stubPage({ path = '/common-ui.html', userAgent = 'Windows NT V_elmora_vc' } = {}): void {
  const storage = new Map<string, string>();
  const page = {
    location: { pathname: path, host: '127.0.0.1', href: `http://127.0.0.1${path}` },
    navigator: { userAgent },
    localStorage: {
      getItem: (key: string) => storage.get(key) ?? null,
      setItem: (key: string, value: string) => void storage.set(key, value),
      removeItem: (key: string) => void storage.delete(key),
    },
    innerWidth: 1070,
    innerHeight: 680,
    frameElement: null,
    length: 0,
  };
  for (const [name, value] of Object.entries(page)) vi.stubGlobal(name, value);
  const { length, frameElement, innerWidth, innerHeight } = page;
  const window: Record<string, unknown> = { length, frameElement, innerWidth, innerHeight };
  vi.stubGlobal('window', Object.assign(window, { parent: window, top: window }));
}
