import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PROJECT_PATH } from '../config';
import type { BridgeScript, PageOptions, Transferable } from '../shell/types';
import type { PageSettings } from './page-settings';

const sources = new Map<string, string>();

export type StartRecord = () => Record<string, Transferable>;

/** What every bridge script learns at the start of a load (configuration, stored data); the page bridge says it. */
let commonStart: StartRecord = () => ({});
export function provideBridgeStart(start: StartRecord): void {
  commonStart = start;
}

/** The built script of `src/bridge/scripts/<name>.ts`, read when the first page needs it. */
export function bridgeScript(name: string, start: StartRecord = () => commonStart()): BridgeScript {
  return {
    name,
    get source() {
      const text =
        sources.get(name) ?? readFileSync(join(PROJECT_PATH, 'bridge-scripts', `${name}.js`), 'utf8');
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
