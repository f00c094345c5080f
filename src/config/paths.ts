import { dirname, join } from 'node:path';
import { application } from '../shell';
import {
  AIMODEL_SUB_PATH_ENUM,
  LOCAL_FE_STATIC_ENUM,
  LOCAL_PATH_ENUM,
  TEMP_SUB_PATH_ENUM,
} from '../vocabulary';
import { PROJECT_PATH, runtimeConfig } from './runtime';

const { appName } = runtimeConfig;
const isWindows = process.platform === 'win32';

// The shell names the client's own folder after it, and every path below follows from that.
application.setName(appName);

export { PROJECT_PATH };
export const STATIC_PATH = join(PROJECT_PATH, 'static');
export const STATIC_COMMON_RESOURCE_PATH = join(STATIC_PATH, LOCAL_FE_STATIC_ENUM.COMMON_RESOURCE);
/** The client's own pages. */
export const RENDER_PATH = join(PROJECT_PATH, 'dist-render/render/pages');
export const BRIDGE_SCRIPTS_PATH = join(PROJECT_PATH, 'bridge-scripts');
export const VOLUME_METER_PATH = join(BRIDGE_SCRIPTS_PATH, 'processor.js');

export const APP_HOME_PATH = application.getPath('home');
/** The roaming folder on Windows. */
export const APP_DATA_PATH = application.getPath('appData');
export const APP_USER_DATA_PATH = application.getPath('userData');
export const APP_DESKTOP_PATH = application.getPath('desktop');
export const APP_EXE_PATH = application.getPath('exe');
export const APP_EXE_ROOT_PATH = dirname(APP_EXE_PATH);
export const APP_TEMP_PATH = application.getPath('temp');
export const APP_USER_CODECACHE_PATH = join(APP_DATA_PATH, appName, LOCAL_PATH_ENUM.codeCache);

/** Windows keeps large data out of the roaming profile; elsewhere there's one folder for both. */
const appDataRoot = APP_DATA_PATH.replace('Roaming', '');
/**
 * A school may have moved the roaming folder to a server, as in "\\server\anna\AppData\Roaming". The student may sit at
 * another computer tomorrow, so lessons lie there, too. Logs and packages stay on the computer. Not every form of
 * address can name a folder on a server, and while the server is silent, each line of the log would stop the client.
 */
const localDataRoot = APP_DATA_PATH.startsWith('\\\\') ? join(APP_HOME_PATH, 'AppData') : appDataRoot;
export const prefix = isWindows ? `Local/${appName}` : appName;
export const windowAppPrefix = `/${prefix}/VodeZoruduv/`;

/** The root of logs and packages; ends with a separator. Settings are in `APP_USER_DATA_PATH`. */
export const APP_USER_LOCAL_DATA_PATH = join(localDataRoot, windowAppPrefix);
const localPath = (...names: string[]) => join(APP_USER_LOCAL_DATA_PATH, ...names);

export const APP_LOG_PATH = localPath(LOCAL_PATH_ENUM.log);
export const APP_MEDIA_LOG_PATH = join(APP_LOG_PATH, 'qelsdk');
export const APP_USER_LOCAL_Crash_LOG_PATH = join(APP_LOG_PATH, 'crashlog');
export const APP_LOG_UPLOAD_PATH = localPath(LOCAL_PATH_ENUM.uploadlog);
export const APP_LOG_CONFIG_PATH = localPath(LOCAL_PATH_ENUM.config);
export const APP_LOG_HTTPDNS_PATH = localPath(LOCAL_PATH_ENUM.httpdns);
export const APP_LOG_GLOBAL_PATH = localPath(LOCAL_PATH_ENUM.global);
export const APP_LCS_LOG_PATH = localPath(LOCAL_PATH_ENUM.lcslog);

export const APP_USER_LOCAL_TEMP_PATH = localPath(LOCAL_PATH_ENUM.temp);
export const APP_USER_LOCAL_LECTURE_PATH = join(APP_USER_LOCAL_TEMP_PATH, TEMP_SUB_PATH_ENUM.LECTURE);
export const APP_USER_LOCAL_DOWNLOAD_PATH = join(APP_USER_LOCAL_TEMP_PATH, TEMP_SUB_PATH_ENUM.DOWNLOAD);
export const APP_USER_THEME_CACHE_PATH = join(APP_USER_LOCAL_TEMP_PATH, TEMP_SUB_PATH_ENUM.Theme);
export const APP_USER_AIMODEL_PATH = join(APP_USER_LOCAL_TEMP_PATH, TEMP_SUB_PATH_ENUM.AImodel);
export const APP_USER_AIMODEL_CONTENT_PATH = join(APP_USER_AIMODEL_PATH, AIMODEL_SUB_PATH_ENUM.Content);
export const APP_USER_AIMODEL_TEMP_PATH = join(APP_USER_AIMODEL_PATH, AIMODEL_SUB_PATH_ENUM.Temp);

export const APP_USER_LOCAL_CACHE_PATH = localPath(LOCAL_PATH_ENUM.cache);
export const APP_COS_VIDEO_PATH = localPath(LOCAL_PATH_ENUM.cosVideoBuffer);
export const APP_VIDEO_BUFFER_PATH = localPath(LOCAL_PATH_ENUM.videoBuffer);

const lessonPath = (name: string) => join(appDataRoot, windowAppPrefix, name);
export const APP_USER_LOCAL_OFFLINE_PATH = lessonPath(LOCAL_PATH_ENUM.offlineFilePath);
export const APP_USER_LOCAL_SANLIVE_OFFLINE_PATH = lessonPath(LOCAL_PATH_ENUM.sanLiveOfflineFilePath);

/** Beside the root, not below it: holds the request-domain rules. */
export const APP_LOCAL_TEMP_PATH = join(localDataRoot, prefix, LOCAL_PATH_ENUM.temp);

/** The paths that pages are told, under these names. */
export const getAllPathConfig = () => ({
  STATIC_PATH,
  APP_LOG_PATH,
  APP_MEDIA_LOG_PATH,
  PROJECT_PATH,
  APP_DATA_PATH,
  APP_USER_DATA_PATH,
  APP_EXE_PATH,
  APP_EXE_ROOT_PATH,
  APP_DESKTOP_PATH,
  APP_HOME_PATH,
  APP_LCS_LOG_PATH,
  APP_USER_LOCAL_DATA_PATH,
  APP_USER_LOCAL_TEMP_PATH,
  APP_USER_LOCAL_CACHE_PATH,
  APP_USER_THEME_CACHE_PATH,
  APP_USER_AIMODEL_PATH,
  APP_USER_AIMODEL_TEMP_PATH,
  APP_LOG_UPLOAD_PATH,
  APP_USER_AIMODEL_CONTENT_PATH,
  APP_LOG_CONFIG_PATH,
  APP_USER_LOCAL_LECTURE_PATH,
  APP_USER_LOCAL_DOWNLOAD_PATH,
  APP_VIDEO_BUFFER_PATH,
  APP_USER_LOCAL_Crash_LOG_PATH,
});
