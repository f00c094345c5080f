/** How far each lesson's download is, as the student sees it. */
import { reactive } from 'vue';
import type { RecordedLesson } from '../peers/downloaded-lessons';
import type { OlderLesson } from '../peers/older-lessons';
import { client, type DownloadNews } from './client';

export type DownloadState = 'none' | 'waiting' | 'going' | 'pausing' | 'paused' | 'failed' | 'there';
export interface LessonDownload {
  state: DownloadState;
  /** 0 to 1. */
  part: number;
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
const DONE = 200;
const PAUSED = 201;
const FAULTS: Record<number, string> = {
  202: '这节课没能存下来，请稍后重试；还是不行的话，请家长看看网络和磁盘空间',
  203: '网络不太稳定，已经下载的部分会保留，请稍后重试',
  204: '电脑空间不够了，请家长清理一些文件后重试',
};

/** Kept while the student looks at other pages. */
const downloads = reactive(new Map<string, LessonDownload>());
/** Lessons whose download the student has started on this page. The client reports how these go on. */
const followed = new Set<string>();
/** The uid of the student whose downloads these are: brothers and sisters may share a computer. */
let student = '';
const READ_AGAIN = 2000;
let reading: ReturnType<typeof setTimeout> | undefined;
const partOf = (current = 0, total = 0) => (total > 0 ? Math.min(current / total, 1) : 0);

export function downloadOf(id: string): LessonDownload {
  return downloads.get(id) ?? { state: 'none', part: 0, fault: '' };
}

function change(id: string, news: Partial<LessonDownload>): void {
  downloads.set(id, { ...downloadOf(id), ...news });
}

/** Reads the client's list of downloads, which has earlier ones and those that began before this page was loaded. */
export async function readDownloads(uid: string): Promise<void> {
  clearTimeout(reading);
  if (uid !== student) {
    student = uid;
    downloads.clear();
    followed.clear();
  }
  const known = (await client.downloads(uid)).filter(({ id }) => !followed.has(id));
  for (const { id, status, current, total } of known) {
    change(id, { state: STATES[status] ?? 'none', part: partOf(current, total) });
  }
  const isComing = known.some(({ id }) => ['waiting', 'going'].includes(downloadOf(id).state));
  if (isComing) reading = setTimeout(readDownloads, READ_AGAIN, uid);
}

export function startDownload(lesson: RecordedLesson | OlderLesson): void {
  followed.add(lesson.id);
  change(lesson.id, { state: 'waiting', fault: '' });
  const { uid } = lesson.extInfo;
  client.download(lesson, news => uid === student && hear(lesson.id, news));
}

function hear(id: string, { type, code, errmsg, current, total }: DownloadNews): void {
  if (type === 'progress') {
    if (downloadOf(id).state !== 'pausing') change(id, { state: 'going', part: partOf(current, total) });
  } else if (code === DONE) change(id, { state: 'there', part: 1 });
  else if (code === PAUSED) change(id, { state: 'paused' });
  else change(id, { state: 'failed', fault: FAULTS[code] ?? errmsg ?? '' });
}

export function pauseDownload(id: string): void {
  const isWaiting = downloadOf(id).state === 'waiting';
  // For a lesson that still waits for its turn, the client reports the pause only when the turn comes.
  followed.add(id);
  change(id, { state: isWaiting ? 'paused' : 'pausing' });
  client.pauseDownload(id, () => change(id, { state: 'paused' }));
}

export async function removeDownload(uid: string, id: string): Promise<void> {
  await client.removeDownload(uid, id);
  downloads.delete(id);
  // Reads the list again, because a lesson stays there if its folder can't be written.
  followed.delete(id);
  await readDownloads(uid);
}
