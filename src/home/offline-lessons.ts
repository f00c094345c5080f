/** Lessons that the student downloads for later: the home page's requests, and answers to it. */

import { downloadEvent } from '../base/events/event-bus';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { inBackground } from '../base/log/background';
import { LessonsForLater } from '../courseware/offline/lessons-for-later';
import { transferOldPath } from '../courseware/offline/old-folders';
import { apmTool } from '../monitoring/senders/apm';
import { systemAdapter } from '../monitoring/system/system';
import { grayControl } from '../settings/gray-control';
import { OFFLINE_EVENT, OSKAL_KEY } from '../vocabulary';
import { windowAdapter } from './index';

let manager: LessonsForLater | undefined;

/** With the home window: downloads of the last run are put in order before the page asks. */
export function startOfflineLessons(): void {
  manager ??= createManager();
}

function createManager(): LessonsForLater {
  const created = new LessonsForLater({
    send: (channel, message) => windowAdapter.beforeClassMainWindow()?.page.send(channel, message),
    retriesFailed: () => grayControl.queryGrayConfig(OSKAL_KEY.PC_CDN_RETRY),
    foldersAreKnown: transferOldPath,
    async report(figures) {
      const { cpuUsage: cpu, memoryPercentage: memory } = (await systemAdapter.queryPerfromance()) ?? {};
      apmTool._log2APMV2({ point: 'lecture_download_metrics', ...figures, cpu, memory });
    },
  });
  globalEventHub.on(IAppGlobalEventEnumV2.APP_LOGIN, () => created.studentSignedIn());
  globalEventHub.on(IAppGlobalEventEnumV2.APP_QUIT, () => created.setAllStop());
  // When the system ends the client, this comes first, and takes the download process away: no lesson has failed then.
  globalEventHub.on(IAppGlobalEventEnumV2.APP_WILL_QUIT, () => created.setAllStop());
  downloadEvent.on(OFFLINE_EVENT.OFF_NEED_STOP, isNeeded => {
    if (isNeeded) created.setAllStop();
  });
  return created;
}

type Request = 'startDownload' | 'stopDownload' | 'downloadNotes';
const handOn = (method: Request) => (data: unknown) => {
  startOfflineLessons();
  inBackground('offline lessons', manager![method](data as never));
};

export const lectureDownloads = {
  startDownload: handOn('startDownload'),
  stopDownload: handOn('stopDownload'),
  downloadNotes: handOn('downloadNotes'),
};

export async function removeLessons(uid: string, ids: unknown[]): Promise<unknown[]> {
  startOfflineLessons();
  return manager!.remove(uid, ids);
}
