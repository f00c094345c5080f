/** The installed client's resources folder, as far as hot updates change it, and what they leave there. */
import { join } from 'node:path';
import type { SignedManifest } from '../signature';
import type { FailureCode } from './hot-update-error';

/** Path of the configuration in the archive. */
export const CONFIG_PATH = 'config/appConfig/runtime.json';

export const resourcePaths = (folder: string) => {
  const pathOf = (name: string) => join(folder, name);
  return {
    archive: pathOf('app.asar'),
    config: pathOf(`app.asar.unpacked/${CONFIG_PATH}`),
    bundle: pathOf('update.zip'),
    /** Holds a whole, checked update, or isn't there. */
    staged: pathOf('updateDir'),
    accessTest: pathOf('accessTest.log'),
    result: pathOf('result.json'),
    workerLog: pathOf('arun.log'),
    helper: pathOf('bytecode.exe'),
    helperOutput: pathOf('out.log'),
    helperErrors: pathOf('err.log'),
  };
};

/** What an update's folder holds. */
export const updatePaths = (folder: string) => ({
  archive: join(folder, 'asar'),
  manifest: join(folder, 'update.json'),
});

/** Its digests are those of the new archive's header. */
export interface Manifest extends SignedManifest {
  md5: string;
  appVersion?: string;
}

export interface LogEntry {
  text: string;
  type: 'info' | 'error';
}

/** `result.json`: how the last hot update went. The next start of the client reads it, once. */
export interface HotUpdateResult {
  isSuccess: boolean;
  msg?: FailureCode;
  appVersionCode?: string | number;
  /** The bundle's file name. */
  fileName?: string;
  /** The update has failed because the disk was full. */
  isDiskFull?: boolean;
  /** The server has sent an error page in place of the bundle, which it may have later. */
  isMissing?: boolean;
  /** Added by the helper: how long the new archive took to its place, in milliseconds, and what was logged meanwhile. */
  replaceTime?: number;
  winLogList?: LogEntry[];
}

/** With the indent that these files have always had. */
export const toJsonText = (value: unknown): string => JSON.stringify(value, null, 3);

/** The address without its query, which is another one each time when addresses are signed. */
export const removeQuery = (url: string): string => url.split(/[?#]/, 1)[0]!;

/** A bundle's file name, under which its failures are counted. */
export const fileNameOf = (url: string): string => removeQuery(url).split('/').at(-1)!;
