import { globalEventHub, IAppGlobalEventEnumV2 } from '../../base/events/lifecycle-hub';
import { localData } from '../../base/store/local-data';
import { cdnStats } from '../../config';
import { apmTool } from '../../monitoring/senders/apm';
import { application } from '../../shell';
import { type ExitRoomType, IAPMToolPointName, IEntryEnum, LocalDataKey } from '../../vocabulary';
import { neighbours } from './neighbours';

/** Listeners of the announcement have this long before the client ends. */
const QUIT_DELAY = 200;

export function leaveClass(from: ExitRoomType, options: unknown): void {
  neighbours.entryHandle(IEntryEnum.ExitRoomEntry, { from, options });
}

export function quitClient(): void {
  const stored = localData.get(LocalDataKey.CDN_RETRY_CACHE_STATS_DATA) as typeof cdnStats | undefined;
  const stats = cdnStats.totalRequest > 0 ? cdnStats : { ...cdnStats, ...stored };
  apmTool._log2APMV2({ point: IAPMToolPointName.CDN_RETRY_CACHE_STATS, ...stats });
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_QUIT, true);
  setTimeout(() => application.quit(), QUIT_DELAY);
}
