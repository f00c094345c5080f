/** How far each lesson's download is, as the student sees it. */
import { reactive } from 'vue';
import type { RecordedLesson } from '../peers/downloaded-lessons';
import type { OlderLesson } from '../peers/older-lessons';
import { client, type DownloadEvent } from './client';

export type DownloadState = 'none' | 'waiting' | 'going' | 'pausing' | 'paused' | 'failed' | 'there';
export interface LessonDownload {
  state: DownloadState;
  /** 0 to 1. */
  fraction: number;
  /** What went wrong, and what to do. */
  fault: string;
}

/** The states by the client's number for them. */
const STATES: Record<number, DownloadState> = {
  1: 'going',
  2: 'waiting',
  3: 'paused',
  4: 'failed',
  5: 'paused',
  6: 'there',
};
const DONE_CODE = 200;
const PAUSED_CODE = 201;
const FAULTS: Record<number, string> = {
  202: '这节课没能存下来，请稍后重试；还是不行的话，请家长看看网络和磁盘空间',
  203: '网络不太稳定，已经下载的部分会保留，请稍后重试',
  204: '电脑空间不够了，请家长清理一些文件后重试',
};

/** Kept while the student looks at other pages. */
const downloads = reactive(new Map<string, LessonDownload>());
/** Lessons whose download the student has started on this page. The client reports how these go on. */
const followedIds = new Set<string>();
/** The uid of the student whose downloads these are: brothers and sisters may share a computer. */
let studentUid = '';
const POLL_INTERVAL_MS = 2000;
let pollTimer: ReturnType<typeof setTimeout> | undefined;
const fractionOf = (current = 0, total = 0) => (total > 0 ? Math.min(current / total, 1) : 0);

export function downloadOf(id: string): LessonDownload {
  return downloads.get(id) ?? { state: 'none', fraction: 0, fault: '' };
}

function updateDownload(id: string, changes: Partial<LessonDownload>): void {
  downloads.set(id, { ...downloadOf(id), ...changes });
}

/** Reads the client's list of downloads, which has earlier ones and those that began before this page was loaded. */
export async function readDownloads(uid: string): Promise<void> {
  clearTimeout(pollTimer);
  if (uid !== studentUid) {
    studentUid = uid;
    downloads.clear();
    followedIds.clear();
  }
  const otherDownloads = (await client.listDownloads(uid)).filter(({ id }) => !followedIds.has(id));
  for (const { id, status, current, total } of otherDownloads) {
    updateDownload(id, { state: STATES[status] ?? 'none', fraction: fractionOf(current, total) });
  }
  const isDownloading = otherDownloads.some(({ id }) => ['waiting', 'going'].includes(downloadOf(id).state));
  if (isDownloading) pollTimer = setTimeout(readDownloads, POLL_INTERVAL_MS, uid);
}

export function startDownload(lesson: RecordedLesson | OlderLesson): void {
  followedIds.add(lesson.id);
  updateDownload(lesson.id, { state: 'waiting', fault: '' });
  const { uid } = lesson.extInfo;
  client.download(lesson, event => uid === studentUid && onDownloadEvent(lesson.id, event));
}

function onDownloadEvent(id: string, { type, code, errmsg, current, total }: DownloadEvent): void {
  if (type === 'progress') {
    if (downloadOf(id).state !== 'pausing')
      updateDownload(id, { state: 'going', fraction: fractionOf(current, total) });
  } else if (code === DONE_CODE) updateDownload(id, { state: 'there', fraction: 1 });
  else if (code === PAUSED_CODE) updateDownload(id, { state: 'paused' });
  else updateDownload(id, { state: 'failed', fault: FAULTS[code] ?? errmsg ?? '' });
}

export function pauseDownload(id: string): void {
  const isWaiting = downloadOf(id).state === 'waiting';
  // For a lesson that still waits for its turn, the client reports the pause only when the turn comes.
  followedIds.add(id);
  updateDownload(id, { state: isWaiting ? 'paused' : 'pausing' });
  client.pauseDownload(id, () => updateDownload(id, { state: 'paused' }));
}

export async function removeDownload(uid: string, id: string): Promise<void> {
  await client.removeDownload(uid, id);
  downloads.delete(id);
  // Reads the list again, because a lesson stays there if its folder can't be written.
  followedIds.delete(id);
  await readDownloads(uid);
}
