import { ref } from 'vue';
import { ILectureDownloadListStatus } from '../../src/vocabulary/downloaded-lessons';
import { createClientDownloads } from '../downloads/client-downloads';
import { PlaybackDownloadManager } from '../downloads/download-manager';
import { config } from './config';
import { LobbyStore } from './lobby-store';

/** The student's lessons, for as long as the page is open. In a plain browser there are none. */
export const downloads =
  config.client &&
  new PlaybackDownloadManager({
    uid: () => LobbyStore.state.uid,
    host: createClientDownloads(config.client),
  });

const { ING, PENDING } = ILectureDownloadListStatus;

/** Whether the list has been read. Until then an empty list doesn't mean that there are no lessons. */
export const listState = ref<'reading' | 'done' | 'failed'>('reading');

/** Reading the list fails if the client hasn't answered by then. */
const ANSWER_LIMIT_MS = 10_000;

/** This page gets no progress of downloads that an earlier page started, so it reads the list again. */
const REREAD_DELAY_MS = 2000;
let rereadTimer: ReturnType<typeof setTimeout> | undefined;

export async function getCacheList(): Promise<void> {
  const hasRead = LobbyStore.state.isLogin && downloads ? await readList(downloads) : true;
  listState.value = hasRead ? 'done' : 'failed';
  clearTimeout(rereadTimer);
  if (downloads?.unEndFiles.some(({ status }) => status === ING || status === PENDING))
    rereadTimer = setTimeout(getCacheList, REREAD_DELAY_MS);
}

const readList = (manager: PlaybackDownloadManager): Promise<boolean> =>
  new Promise(resolve => {
    setTimeout(resolve, ANSWER_LIMIT_MS, false);
    manager.getCacheFiles().then(resolve, error => {
      console.error('getCacheFiles fail', error);
      resolve(false);
    });
  });
