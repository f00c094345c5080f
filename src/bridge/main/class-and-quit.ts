import { globalEventHub, IAppGlobalEventEnumV2 } from '../../base/events/lifecycle-hub';
import { inBackground } from '../../base/log/background';
import { localData } from '../../base/store/local-data';
import { appManager } from '../../classroom';
import { cdnStats } from '../../config';
import { apmTool } from '../../monitoring/senders/apm';
import { application } from '../../shell';
import { type ExitRoomType, IAPMToolPointName, IEntryEnum, LocalDataKey } from '../../vocabulary';

/** How long listeners of APP_QUIT have before the client ends. */
const QUIT_DELAY_MS = 200;

export const enterClass = (request: unknown[]): void => entryHandle(IEntryEnum.GoClassRoomEntry, request);

export const leaveClass = (from: ExitRoomType, options: unknown): void =>
  entryHandle(IEntryEnum.ExitRoomEntry, { from, options });

/** Pages get no answer to these requests; a failure goes to the log. */
const entryHandle = (entry: IEntryEnum, args: unknown) =>
  inBackground('class entry', appManager.entryHandle(entry, args));

export function quitClient(): void {
  const storedStats = localData.get(LocalDataKey.CDN_RETRY_CACHE_STATS_DATA) as typeof cdnStats | undefined;
  const stats = cdnStats.totalRequest > 0 ? cdnStats : { ...cdnStats, ...storedStats };
  apmTool._log2APMV2({ point: IAPMToolPointName.CDN_RETRY_CACHE_STATS, ...stats });
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_QUIT, true);
  setTimeout(() => application.quit(), QUIT_DELAY_MS);
}
