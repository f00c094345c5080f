/** The desktop client, as far as the home page uses it. In a plain browser there is none, and the page says so. */
import { JSBridage } from '../../sdk/page-bridge';
import type { RecordedLesson } from '../peers/downloaded-lessons';
import type { OlderLesson } from '../peers/older-lessons';
import type { Lesson } from '../week';

const { apiV1: dacet } = JSBridage;

/** What the client has of a lesson: `status` is a number of its own list. */
export interface DownloadedLesson {
  id: string;
  lessonName?: string;
  current: number;
  total: number;
  status: number;
}
/** What the client tells while it fetches a lesson. */
export interface DownloadNews {
  type?: 'progress' | 'done';
  code: number;
  errmsg?: string;
  current?: number;
  total?: number;
}

/** Ready objects in one kind of page, classes in the other. */
const made = (name: 'FileManager' | 'LectureDownloadManager') =>
  dacet?.openContextBridge ? dacet[name] : dacet && new dacet[name]();
let files: ReturnType<typeof made>;
let lessons: ReturnType<typeof made>;

/** What the desktop's own frame may take of the screen. On a small one the usual window is nearly as wide as that. */
const FRAME = { width: 4, height: 60 };

export const client = {
  isThere: dacet !== undefined,

  signIn: (tel: string, uid: string, cookie: string) => dacet?.invokeMethod('Login', tel, uid, cookie),
  signOut: () => dacet?.invokeMethod('LogOut'),

  enterClass({ lessonId, courseId, kind, enter }: Lesson) {
    dacet?.invokeMethod('GetCourseInfo', JSON.stringify({ lessonId, courseId }));
    dacet?.invokeMethod('GoClassRoom', kind === 'web' ? enter : JSON.stringify({ enter }));
  },
  /** The page of the lesson finds its record in the storage that it shares with this one. */
  playOlderLesson({ url, page, extInfo }: OlderLesson) {
    localStorage.setItem('current_playback_cache', JSON.stringify({ ...extInfo, path: url }));
    const { lessonId, courseId, title: lessonName, uid } = extInfo;
    const facts = { os: 'stuwin', lessonVideo: url, lessonId, lessonName, courseId, versionCode: 273, uid };
    const query = new URLSearchParams(Object.entries(facts).map(([name, value]) => [name, String(value)]));
    dacet?.invokeMethod('GoClassRoom', `${location.origin}${page}?${query}`);
  },
  /** The client's own room for lessons on the disk. */
  playDownloadedLesson({ id, extInfo: { uid } }: RecordedLesson) {
    const url = 'file:///common_resource/mix-room-local/room.html';
    dacet?.invokeMethod('GoClassRoom', JSON.stringify({ offline: true, url, uid, id }));
  },
  /** A class has ended. Answers a function that ends the listening. */
  onReturn(listener: () => void) {
    dacet?.addEventListener('OnExitVideoShow', listener);
    return () => dacet?.removeEventListener('OnExitVideoShow', listener);
  },

  minimise: () => dacet?.invokeMethod('Mini'),
  maximise: () => dacet?.invokeMethod('Max'),
  /** The desktop maximises windows too, and tells nobody but the page, by its size. */
  onMaximised: (listener: (isMaximised: boolean) => void) =>
    addEventListener('resize', () =>
      listener(
        outerWidth > screen.availWidth - FRAME.width && outerHeight > screen.availHeight - FRAME.height,
      ),
    ),
  quit: () => dacet?.invokeMethod('ExitStudentInfo'),

  /** The client's version, once it knows. */
  version: () =>
    new Promise<string>(resolve => {
      dacet?.addEventListener('RetGetAppInfo', ({ appVersion }: { appVersion?: string }) =>
        resolve(appVersion ?? ''),
      );
      dacet?.invokeMethod('GetAppInfo');
    }),

  downloads: (uid: string) =>
    new Promise<DownloadedLesson[]>(resolve => {
      if (!dacet) return resolve([]);
      files ??= made('FileManager');
      files.getLectureTotalCache(
        { uid, type: 'list' },
        (answer: { data?: { fileList?: DownloadedLesson[] } }) => resolve(answer.data?.fileList ?? []),
      );
    }),
  download(lesson: RecordedLesson | OlderLesson, listener: (news: DownloadNews) => void) {
    lessons ??= made('LectureDownloadManager');
    // The record is data of the page's framework, which can't travel.
    lessons?.startDownload(JSON.parse(JSON.stringify(lesson)), listener);
  },
  pauseDownload(id: string, listener: () => void) {
    lessons ??= made('LectureDownloadManager');
    lessons?.stopDownload(id, listener);
  },
  /** The student chooses a folder. Told when the file is there; what goes wrong the client says itself. */
  saveNotes({ notes }: RecordedLesson | OlderLesson, whenSaved: () => void) {
    lessons ??= made('LectureDownloadManager');
    lessons?.downloadNotes({ ...notes }, ({ type }: DownloadNews) => type === 'done' && whenSaved());
  },
  removeDownload: (uid: string, id: string) =>
    new Promise<void>(resolve => {
      files ??= made('FileManager');
      files?.removeLecture({ uid, fileList: [id] }, () => resolve());
    }),
};
