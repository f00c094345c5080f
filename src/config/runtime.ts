import { existsSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type AccessKeys, DEFAULT_ENDPOINTS, DEFAULT_KEYS, type Endpoints } from './endpoints';

/** On or off; a missing switch is off. */
type Switch = 0 | 1;

/** The build-time configuration, as the file holds it. */
export interface RuntimeConfig {
  // identity and look
  /** The edition: names the data folder, the installer and the launch pictures. */
  appName: string;
  appId: string;
  appVersion: string;
  appVersionCode: string | number;
  appOs: string;
  appSystemVersion?: string;
  appTitle: string;
  /** Image name of the client's program, without ".exe". */
  appExeName: string;
  /** Path below the static folder, beginning with "/". */
  icon: string;
  appLaunchColor: string;
  appProcessColor: string;

  // pages and schemes
  /** Origin of the online home page and of relative request paths. */
  appHost: string;
  /** An address, or a path on `appHost`. */
  appMainHome?: string;
  appOfflineMainHome: string;
  appUrlScheme: string;
  /** Folder below the static folder that holds the local pages of offline rooms. */
  offlineSanliveRoom?: string;
  /** Marks a test environment. */
  tips?: string | number;
  /**
   * Pages obey their own "Content-Security-Policy". Usually off, because a policy that was never tried in the client could stop
   * a class.
   */
  pagePolicies?: Switch;

  // environment, test and developer switches
  envType?: 'Release' | 'Test';
  openProxy?: Switch;
  proxyPort?: number;
  enableNetLog?: Switch;
  openDevApi?: Switch;
  pcAppId?: string;
  pc_unsafe_block?: Switch;
  openPreview?: Switch;
  xunjian?: Switch;
  httpLogType?: string[];
  oskal_force?: Record<string, unknown>;
  streamDomain?: string;
  /** Where recordings are streamed from when the service's rules name no host. */
  defaultStreamDomain?: string;
  disableEncryplog?: unknown;
  interactDebug?: Switch;
  collect_perf?: Switch;
  clearSystemCache?: Switch;

  // features and tuning
  disablePPAPI?: number | string;
  disableBeforeBiz?: Switch;
  useStore?: Switch;
  enableBVShowHide?: boolean;
  enable_mixroom_ai?: Switch;
  mixroom_ai_path?: string;
  lectureDownload?: Record<string, unknown>;
  lorqAppId?: string;
  lorqUrl?: string;
  pc_action_switch?: Switch;
  apmAppId?: string;
  apmAppName?: string;
  logLevelOpenAll?: number | string;
  logOpenAll?: number | string;
  feLogCounter?: number | string;

  // added while the client runs, for the pages that ask for the application's facts
  na__qel_source__?: string;
  allPcPathConfig?: Record<string, string>;
}

/** A development layout in which the configuration lies in the root folder itself. */
export const isCoreConfigMode = process.env.QEL_CONFIG_MODE === 'core';

const RELATIVE_CONFIG_PATH = isCoreConfigMode ? 'runtime.json' : 'config/appConfig/runtime.json';

/** The application root: holds `static`, `dist-render`, `bridge-scripts` and the configuration. */
export const PROJECT_PATH = process.env.VELMORA_APP_ROOT
  ? resolve(process.env.VELMORA_APP_ROOT)
  : findRoot(dirname(fileURLToPath(import.meta.url)));

/** `VELMORA_RUNTIME_CONFIG` names another file: several clients with different settings share one build. */
export const RUNTIME_CONFIG_PATH = resolve(
  process.env.VELMORA_RUNTIME_CONFIG || join(PROJECT_PATH, RELATIVE_CONFIG_PATH),
);

/** The nearest folder above that has a configuration: the built client, or the source tree. */
function findRoot(folder: string): string {
  if (existsSync(join(folder, RELATIVE_CONFIG_PATH))) return folder;
  const parent = dirname(folder);
  if (parent === folder) throw new Error(`No ${RELATIVE_CONFIG_PATH} in any folder above the program.`);
  return findRoot(parent);
}

interface ConfigFile extends RuntimeConfig {
  endpoints?: Partial<Endpoints>;
  keys?: Partial<AccessKeys>;
}

function readConfigFile(): ConfigFile {
  try {
    return JSON.parse(readFileSync(RUNTIME_CONFIG_PATH, 'utf8'));
  } catch (cause) {
    throw new Error(`The configuration ${RUNTIME_CONFIG_PATH} can't be read.`, { cause });
  }
}

/** Pages are given the whole configuration, so addresses and keys are kept out of it. */
export function readRuntimeConfig(): RuntimeConfig {
  const { endpoints, keys, ...config } = readConfigFile();
  return config;
}

const configFile = readConfigFile();
export const runtimeConfig = readRuntimeConfig();
export const endpoints: Endpoints = { ...DEFAULT_ENDPOINTS, ...configFile.endpoints };
export const accessKeys: AccessKeys = { ...DEFAULT_KEYS, ...configFile.keys };
