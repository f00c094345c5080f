/** Plays what the SDKs read of a page when they load, and the app or page around it. */
import { vi } from 'vitest';

interface Host {
  userAgent: string;
  origin?: string;
  search?: string;
  /** Whether the page around this one takes actions. True by default. */
  isRelayed?: boolean;
}
// biome-ignore lint/suspicious/noExplicitAny: every action has its own
type Any = any;
type SentAction = [action: string, data: Any, answer?: (...reply: Any[]) => void];

export const IN_CLIENT = 'Mozilla/5.0 (Windows NT 6.1; WOW64) V_elmora_vc/273 V_elmora_vcname/6.7.0';
export const ON_ANDROID = 'Mozilla/5.0 (Linux; Android 12) velmora_vc/300';
export const ON_IPHONE = 'Mozilla/5.0 (iPhone; CPU iPhone OS 17) velmora_vc/300';
export const ON_ANDROID_WITH_MESSAGES = `${ON_ANDROID} jsBridge_isNewJsBridge/1 jsBridge_vc/2.3.4 jsBridge_os_version/12.0`;

/** Globals that SDKs leave on a page. They are removed, because the next copy would find them. */
const SDK_GLOBALS = ['NATIVE_CALLBACK', 'callbackList', '__jsBridge', 'extroActionTypePool', 'DacetClient'];

/** Timers that the last page has started while it loaded. They are cleared, because they would run in the next one. */
let timers: NodeJS.Timeout[] = [];

/**
 * Loads a new copy of the SDK into a page. In the result, `sentActions` has the actions that went to the page around it,
 * `messages` those that went to an app, and `frames` the hidden frames by which the SDK requests addresses.
 */
export async function showPage<Sdk>(load: () => Promise<Sdk>, host: Host) {
  const { userAgent, origin = 'https://www.velmora.example', search = '', isRelayed = true } = host;
  const sentActions: SentAction[] = [];
  const frames: { src: string }[] = [];
  const messages: Any[] = [];
  const relay = (...call: SentAction) => void sentActions.push(call);
  const page = {
    navigator: { userAgent },
    location: { origin, search, host: new URL(origin).host, href: `${origin}/${search}` },
    localStorage: { getItem: () => null },
    document: {
      createElement: () => ({ setAttribute() {}, remove() {}, src: '' }),
      documentElement: { appendChild: (frame: { src: string }) => frames.push(frame) },
      cookie: '',
    },
    parent: isRelayed ? { h5PluginAction: relay } : {},
    QELJSBridge: userAgent.includes('jsBridge_vc')
      ? { postMessage: (text: string) => void messages.push(JSON.parse(text)) }
      : undefined,
  };
  for (const timer of timers) clearTimeout(timer);
  vi.unstubAllGlobals();
  for (const [name, value] of Object.entries(page)) vi.stubGlobal(name, value);
  for (const name of SDK_GLOBALS) vi.stubGlobal(name, undefined);
  vi.resetModules();
  const globals = globalThis as Any;
  const timerSpy = vi.spyOn(globalThis, 'setTimeout');
  const sdk = await load();
  timers = timerSpy.mock.results.map(({ value }) => value);
  timerSpy.mockRestore();
  return { sdk, sentActions, frames, messages, globals };
}
