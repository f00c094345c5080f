/** Small operations that pages call by name over one channel. */

import { commonData } from '../../../base/class-data/common-data';
import { IPCManagerLog } from '../../../base/log/logger';
import { appState, STATE } from '../../../base/store/state-hub';
import { failureText } from '../../../base/tools/failures';
import { getDiskSize } from '../../../courseware/disk-space';
import { theme } from '../../../courseware/lesson-themes';
import { storePlayProgress } from '../../../courseware/offline/lesson-store';
import { createTempM3U8File } from '../../../courseware/offline/playable-playlist';
import { decryptoAISource } from '../../../courseware/package-contents';
import { sourceManager } from '../../../courseware/source-manager';
import { getLocalFEResource } from '../../../courseware/source-rules';
import { exerciseBusiness } from '../../../home/exercise';
import { doubleCloudCore } from '../../../network';
import type { ExecutedMethod } from '../../../vocabulary/contracts/second-generation';

/** The theme of the room itself. */
const ROOM_THEME_TYPE = 11;

interface ThemeRequest {
  fileName: string;
  sourceType?: number;
  primaryKey: number | string;
}
interface Progress {
  uid: string;
  id: string;
  playProgress: number;
}

const methods = {
  decryptAI: decryptoAISource,
  getDecodeM3U8Path: ({ path }: { path: string }) => createTempM3U8File(path),
  getLocalFEResource,
  getNowRuntimeContainer: ({ id = commonData.getLiveRoomId() }: { id?: number | string } = {}) =>
    sourceManager.getNowRuntimeContainerConf(id),

  getOfflineThemeFile: ({ fileName, path }: { fileName: string; path: string }) =>
    theme._getOfflineThemeFile(fileName, path),
  getThemePathById: ({ sourceType = ROOM_THEME_TYPE, primaryKey }: ThemeRequest) =>
    theme._getThemePath(sourceType, primaryKey),
  getThemeFileById: ({ fileName, sourceType = ROOM_THEME_TYPE, primaryKey }: ThemeRequest) =>
    theme._getThemeFileById(fileName, sourceType, primaryKey),
  getThemeConfig: ({ sourceType, primaryKey }: { sourceType: number[]; primaryKey: number | string }) =>
    Array.isArray(sourceType) ? theme._getThemeConfig(sourceType, primaryKey) : null,

  getMatchHost: ({ url }: { url: string }) => doubleCloudCore._matchHost(url) ?? {},
  saveOfflinePlayProgress: ({ uid, id, playProgress }: Progress) => {
    storePlayProgress(uid, id, playProgress);
    return null;
  },
  getDiskSize: getFreeMegabytes,
  /** Only returns the free space: pages delete their files elsewhere. */
  clearLectureCache: getFreeMegabytes,
  clearDiskCache: async () => {
    exerciseBusiness.requireNewChecks();
    // `GO_ROOM_OPTIONS` has what the page gave to `lectureBootstrap`. Some pages name their class only there.
    const { liveRoomId } = appState.getState(STATE.ROOM.GO_ROOM_OPTIONS) ?? {};
    await sourceManager.removeSourceCache([commonData.getLiveRoomId(), liveRoomId]);
    return true;
  },
} satisfies Record<ExecutedMethod, unknown>;

/** The values that these methods reject with when they fail. All others resolve to null. */
const FAILURE_VALUES: Record<string, unknown> = {
  getDiskSize: 0,
  clearLectureCache: 0,
  clearDiskCache: false,
};

/** Null also for a method that doesn't exist. */
export async function executeMethod(method: string, options: unknown): Promise<unknown> {
  try {
    if (!Object.hasOwn(methods, method)) throw new Error(`method [${method}] not found!`);
    return await methods[method as ExecutedMethod](options as never);
  } catch (error) {
    IPCManagerLog.info(`executeMethod error: method=${method}`, failureText(error));
    return Object.hasOwn(FAILURE_VALUES, method) ? Promise.reject(FAILURE_VALUES[method]) : null;
  }
}

/** Free megabytes on a drive, by default on that of the packages. */
async function getFreeMegabytes({ disk }: { disk?: string } = {}): Promise<number> {
  const freeMegabytes = await getDiskSize(disk);
  IPCManagerLog.info('getDiskSize', disk, JSON.stringify(freeMegabytes));
  return freeMegabytes;
}
