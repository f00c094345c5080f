/** Downloaded lessons for the older pages. The plug-in is embedded with the first request. */
import { PlaybackDownloadManager } from '../downloads/download-manager';
import { clientApi } from './client-api';
import { FilePlugIn } from './file-plug-in';
import { GLOBAL_BUS } from './page-bus';
import { createPlugInDownloads } from './plug-in-downloads';
import { createNaClModule } from './plug-ins/plug-in';

export interface DownloadedLessonsDependencies {
  /** The student of this page. */
  uid(): string;
  /** Sends a report to the service. */
  beacon(name: string, fields: Record<string, unknown>): void;
}

export function createDownloadedLessons({ uid, beacon }: DownloadedLessonsDependencies) {
  const plugIn = new FilePlugIn(handler => createNaClModule({ kind: 'download', handler }));
  const host = createPlugInDownloads({
    plugIn,
    api: clientApi,
    beacon,
    onDownloaded({ lessonId }) {
      GLOBAL_BUS.emit('file:download:end');
      // Other pages of the window read this to see whether there is a new file.
      sessionStorage.setItem('has:new:file', 'yes');
      clientApi({ method: 'post', url: 'downloadFinish', params: { lessonId } }).catch(error =>
        console.warn('[playback]', 'download not reported', error),
      );
    },
  });
  return {
    downloads: new PlaybackDownloadManager({ uid, host }),
    /** Reports the free disk space to the service, in gigabytes. */
    async getDiskSpace(): Promise<void> {
      const { freeSpace } = await plugIn.request<{ freeSpace: number }>(
        'checkDiskSpace',
        { uid: uid() },
        'diskSpace',
      );
      beacon('KELT_C_DISK_SIZE_CLICKED', { SIZE: freeSpace / 1024 });
    },
  };
}
