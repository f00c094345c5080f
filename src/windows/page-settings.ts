import type { BridgeScript } from '../shell/types';

/**
 * What callers ask for the page of a window or view. The shell itself uses only `bridge`, `systemModulesInFrames` and
 * `transparent`: it never gives system modules to a page's own scripts, whatever is asked.
 */
export interface PageSettings {
  systemModules?: boolean;
  systemModulesInWorkers?: boolean;
  /** The bridge script also runs in frames nested in the page. */
  systemModulesInFrames?: boolean;
  sandbox?: boolean;
  webSecurity?: boolean;
  plugins?: boolean;
  /** Says that `bridge` is a script for isolated pages. The script alone decides what its page sees. */
  isolation?: boolean;
  autoplay?: boolean;
  backgroundThrottling?: boolean;
  transparent?: boolean;
  bridge?: BridgeScript;
}

export const baseSafeConfig: Readonly<PageSettings> = {
  systemModules: false,
  systemModulesInWorkers: false,
  systemModulesInFrames: false,
  sandbox: false,
  webSecurity: true,
  plugins: false,
  isolation: true,
};

/** Overrides all other settings of the classroom's own page. */
export const roomConfig: Readonly<PageSettings> = {
  systemModules: true,
  systemModulesInWorkers: false,
  systemModulesInFrames: false,
  webSecurity: false,
  plugins: false,
  isolation: false,
};

export const nobookConfig: Readonly<PageSettings> = { systemModules: false, systemModulesInFrames: false };

/** For the windows of `SuperWindow.createWindow`. */
export const superWindowConfig: Readonly<PageSettings> = {
  ...baseSafeConfig,
  systemModulesInFrames: true,
  webSecurity: false,
  plugins: true,
  isolation: false,
  autoplay: true,
};

/** The default settings of every named or registered window. */
export const BW_WEB_PREFERENCE_OPTIONS: Readonly<PageSettings> = { sandbox: false, webSecurity: false };

/** The default settings of views. */
export const BV_WEB_PREFERENCE_OPTIONS: Readonly<PageSettings> = {};

export class WebPreferencesManager {
  /** Called at sign-in; there is nothing to prepare. */
  _bootstrap(): void {}

  /** A copy of its own for every caller. */
  _getSafeConfig(): PageSettings {
    return { ...baseSafeConfig };
  }
}

export const webPreferencesConf = new WebPreferencesManager();
