import { netRequest } from '../../base/http/net-request';
import { GoClassRoomLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import type { RoomOptions, RoomUrlArguments } from '../rooms/room-request';
import type { ClassPreData, RoomKind } from './room-kinds';

/** Data that comes later is of no use: the room's page will have asked for its courseware itself. */
const TIME_LIMIT_MS = 15_000;

/** Asks the service what a lesson needs. Resolves to undefined if the request fails or its answer is empty. */
export async function requestPreData(
  { label, dataUrl, queryOf }: RoomKind,
  options: RoomOptions,
  urlArguments: RoomUrlArguments,
): Promise<ClassPreData | undefined> {
  const logPrefix = `[${label}预下载]: `;
  if (!urlArguments.lessonId || !urlArguments.courseId) {
    GoClassRoomLog.warn(`${logPrefix}缺少必要参数 lessonId 或 courseId`);
    return undefined;
  }
  const query = { os: 'win', ...readComputerSpecs(), ...queryOf(options, urlArguments) };
  GoClassRoomLog.info(`${logPrefix}请求参数`, query);
  try {
    const response = await netRequest(dataUrl, { method: 'GET', query, timeout: TIME_LIMIT_MS });
    const answer = (await response.json()) as ClassPreData | null;
    if (!answer) GoClassRoomLog.error(`${logPrefix}请求返回空数据`);
    return answer ?? undefined;
  } catch (error) {
    GoClassRoomLog.error(`${logPrefix}请求数据异常`, error);
    return undefined;
  }
}

/** The computer's processors and memory (GB). The service chooses courseware that it can run. */
export function readComputerSpecs(): { sdk: number; ram: number } {
  const { cpus, ram } = (appState.getState(STATE.APP.APP_INFO) ?? {}) as { cpus?: number; ram?: number };
  const ramTenthsGB = Math.round(((ram ?? 0) / 2 ** 30) * 10);
  return { sdk: cpus || 0, ram: Math.ceil(ramTenthsGB / 10) };
}
