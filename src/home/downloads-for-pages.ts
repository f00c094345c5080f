/** Downloaded lessons: what the home page and pages over it ask for, and what they hear. */

import { downloadEvent } from '../base/events/event-bus';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { inBackground } from '../base/log/background';
import { DownloadedLessons } from '../courseware/offline/downloaded-lessons';
import { transferOldPath } from '../courseware/offline/old-folders';
import { apmTool } from '../monitoring/senders/apm';
import { systemAdapter } from '../monitoring/system/system';
import { grayControl } from '../settings/gray-control';
import type { MessageEvent, Page } from '../shell/types';
import { OFFLINE_EVENT, OSKAL_KEY } from '../vocabulary';
import { windowAdapter } from './window-adapter';

let downloadedLessons: DownloadedLessons | undefined;
/** The last request of each page that has asked for a download. */
const latestRequestByPage = new Map<Page, MessageEvent>();

/**
 * Called when the home window opens, so that the downloads of the last run are in order before the page asks for them.
 */
export function startDownloadedLessons(): void {
  downloadedLessons ??= createDownloadedLessons();
}

function createDownloadedLessons(): DownloadedLessons {
  const lessons = new DownloadedLessons({
    send: sendToPages,
    shouldRetryFailed: () => grayControl.queryGrayConfig(OSKAL_KEY.PC_CDN_RETRY),
    whenFoldersKnown: transferOldPath,
    async report(figures) {
      const { cpuUsage: cpu, memoryPercentage: memory } = (await systemAdapter.queryPerfromance()) ?? {};
      apmTool._log2APMV2({ point: 'lecture_download_metrics', ...figures, cpu, memory });
    },
  });
  globalEventHub.on(IAppGlobalEventEnumV2.APP_LOGIN, () => lessons.scanForCurrentStudent());
  globalEventHub.on(IAppGlobalEventEnumV2.APP_QUIT, () => lessons.setAllStop());
  // When the system ends the client, APP_WILL_QUIT comes before APP_QUIT, and ends the download process. The lessons
  // are stopped at the same time, so that they don't count as failed.
  globalEventHub.on(IAppGlobalEventEnumV2.APP_WILL_QUIT, () => lessons.setAllStop());
  // For work that needs the whole bandwidth. Nothing sends this event yet.
  downloadEvent.on(OFFLINE_EVENT.OFF_NEED_STOP, isNeeded => {
    if (isNeeded) lessons.setAllStop();
  });
  return lessons;
}

/** Sends news of all downloads to the home page, and to the pages over it that have asked for a download. */
function sendToPages(channel: string, message: unknown): void {
  const home = windowAdapter.beforeClassMainWindow()?.page;
  home?.send(channel, message);
  for (const [page, request] of latestRequestByPage) {
    if (page.isDestroyed) latestRequestByPage.delete(page);
    else if (page !== home) request.reply(channel, message);
  }
}

type DownloadMethod = 'startDownload' | 'stopDownload' | 'downloadNotes';
const forwardTo = (method: DownloadMethod) => (event: MessageEvent, data: unknown) => {
  latestRequestByPage.set(event.page, event);
  startDownloadedLessons();
  inBackground('downloaded lessons', downloadedLessons![method](data as never));
};

export const downloadsForPages = {
  startDownload: forwardTo('startDownload'),
  stopDownload: forwardTo('stopDownload'),
  downloadNotes: forwardTo('downloadNotes'),
};

export async function removeLessons(uid: string, ids: unknown[]): Promise<unknown[]> {
  startDownloadedLessons();
  return downloadedLessons!.remove(uid, ids);
}
