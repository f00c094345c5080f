import { readFileSync } from 'node:fs';
import { cpus, release, version } from 'node:os';
import { join } from 'node:path';
import { BwLog } from '../base/log/logger';
import { BRIDGE_SCRIPTS_PATH, isCoreConfigMode, runtimeConfig, VOLUME_METER_PATH } from '../config';
import type { BridgeScript, PageOptions, Transferable } from '../shell/types';
import type { PageSettings } from './page-settings';

const scriptTexts = new Map<string, string>();

/** What the players in pages report of this computer, and facts about the client. */
const readComputerFacts = () => ({
  device: cpus()[0]?.model ?? '',
  osVersion: `${version()}_${release()}`,
  isCoreConfigMode,
  volumeMeterPath: VOLUME_METER_PATH,
});

/** The built script of `src/bridge/scripts/<name>.ts`, read when the first page needs it. */
export function bridgeScript(
  name: string,
  getStartValues: () => Record<string, Transferable> = readComputerFacts,
): BridgeScript {
  return {
    name,
    get source() {
      return readScript(name);
    },
    getStartValues,
  };
}

/**
 * For pages that need only the configuration. The script contains it, so that they don't wait for the main process, which is
 * busy while a class opens.
 */
export const configurationScript: BridgeScript = {
  name: 'configuration',
  source: `globalThis.EV2Client = { appConfig: ${JSON.stringify(runtimeConfig)} };`,
};

/** Reads a built script. If that fails, the page still loads, but without its host object, and reports the error. */
function readScript(name: string): string {
  const path = join(BRIDGE_SCRIPTS_PATH, `${name}.js`);
  try {
    const text = scriptTexts.get(name) ?? readFileSync(path, 'utf8');
    scriptTexts.set(name, text);
    return text;
  } catch (error) {
    BwLog.error(`bridge script 加载失败, 路径: ${path}`, error);
    return `throw new Error(${JSON.stringify(`${path} cannot be read`)});`;
  }
}

/** The part of the settings that the shell uses, in its own form. */
export function toPageOptions(settings: PageSettings, userAgent: string): PageOptions {
  const { bridge, systemModulesInFrames: runsInNestedFrames = false, transparent = false } = settings;
  if (!bridge) return { userAgent, transparent };
  const { name, getStartValues } = bridge;
  return {
    userAgent,
    transparent,
    bridge: {
      name,
      getStartValues,
      runsInNestedFrames,
      get source() {
        return bridge.source;
      },
    },
  };
}
