import type { BridgeScript } from '../shell/types';

/**
 * What a window or view is asked to give its page. The shell never gives a page's own scripts system modules,
 * whatever is asked; the bridge script, its reach into frames and transparency decide what a page sees.
 */
export interface PageSettings {
  systemModules?: boolean;
  systemModulesInWorkers?: boolean;
  /** The bridge script also runs in frames nested in the page. */
  systemModulesInFrames?: boolean;
  sandbox?: boolean;
  webSecurity?: boolean;
  plugins?: boolean;
  /** The page sees only what its bridge script offers, not the script's own globals. */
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

/** Laid last over the settings of the classroom's own page. */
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

/** Under the settings of every named or registered window. */
export const BW_WEB_PREFERENCE_OPTIONS: Readonly<PageSettings> = { sandbox: false, webSecurity: false };

export class WebPreferencesManager {
  /** Called at sign-in; there is nothing to prepare. */
  _bootstrap(): void {}

  /** A copy of its own for every caller. */
  _getSafeConfig(): PageSettings {
    return { ...baseSafeConfig };
  }
}

export const webPreferencesConf = new WebPreferencesManager();
