import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BRIDGE_SCRIPTS_PATH } from '../config';
import type { BridgeScript, PageOptions, Transferable } from '../shell/types';
import type { PageSettings } from './page-settings';

const sources = new Map<string, string>();

/** The built script of `src/bridge/scripts/<name>.ts`, read when the first page needs it. */
export function bridgeScript(name: string, start?: () => Record<string, Transferable>): BridgeScript {
  return {
    name,
    get source() {
      const text = sources.get(name) ?? readFileSync(join(BRIDGE_SCRIPTS_PATH, `${name}.js`), 'utf8');
      sources.set(name, text);
      return text;
    },
    start,
  };
}

/** What of the settings the shell acts on. */
export function pageOptions(settings: PageSettings, userAgent: string): PageOptions {
  const { bridge, systemModulesInFrames: nestedFrames = false, transparent = false } = settings;
  if (!bridge) return { userAgent, transparent };
  const { name, start } = bridge;
  return {
    userAgent,
    transparent,
    bridge: {
      name,
      start,
      nestedFrames,
      get source() {
        return bridge.source;
      },
    },
  };
}
