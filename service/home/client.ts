/** The desktop client, as far as the home page uses it. In a plain browser there is none, and the page says so. */
import { JSBridage } from '../../sdk/page-bridge';
import type { RecordedLesson } from '../peers/downloaded-lessons';
import type { OlderLesson } from '../peers/older-lessons';
import type { Lesson } from '../week';

const { apiV1: dacet } = JSBridage;

/** A lesson in the client's list of downloads. `STATES` in `download-states.ts` explains `status`. */
export interface DownloadedLesson {
  id: string;
  lessonName?: string;
  current: number;
  total: number;
  status: number;
}
/** What the client tells while it fetches a lesson. */
export interface DownloadEvent {
  type?: 'progress' | 'done';
  code: number;
  errmsg?: string;
  current?: number;
  total?: number;
}

/** These members are ready objects in an isolated page, and classes in others. */
const createManager = (name: 'FileManager' | 'LectureDownloadManager') =>
  dacet?.openContextBridge ? dacet[name] : dacet && new dacet[name]();
let fileManager: ReturnType<typeof createManager>;
let downloadManager: ReturnType<typeof createManager>;

/**
 * How much of the screen the desktop's own frame may take from a maximised window. Pixels. The width must be small: on
 * a small screen the usual window is nearly as wide as a maximised one.
 */
const MAX_FRAME_SIZE = { width: 4, height: 60 };

export const client = {
  isThere: dacet !== undefined,

  signIn: (tel: string, uid: string, cookie: string) => dacet?.invokeMethod('Login', tel, uid, cookie),
  signOut: () => dacet?.invokeMethod('LogOut'),

  enterClass({ lessonId, courseId, kind, enter }: Lesson) {
    dacet?.invokeMethod('GetCourseInfo', JSON.stringify({ lessonId, courseId }));
    dacet?.invokeMethod('GoClassRoom', kind === 'web' ? enter : JSON.stringify({ enter }));
  },
  /** Opens a lesson of former years. Its page reads the lesson's record from the storage that both pages share. */
  playOlderLesson({ url, pagePath, extInfo }: OlderLesson) {
    localStorage.setItem('current_playback_cache', JSON.stringify({ ...extInfo, path: url }));
    const { lessonId, courseId, title: lessonName, uid } = extInfo;
    const fields = { os: 'stuwin', lessonVideo: url, lessonId, lessonName, courseId, versionCode: 273, uid };
    const query = new URLSearchParams(Object.entries(fields).map(([name, value]) => [name, String(value)]));
    dacet?.invokeMethod('GoClassRoom', `${location.origin}${pagePath}?${query}`);
  },
  /** Opens the client's own room for downloaded lessons. */
  playDownloadedLesson({ id, extInfo: { uid } }: RecordedLesson) {
    const url = 'file:///common_resource/mix-room-local/room.html';
    dacet?.invokeMethod('GoClassRoom', JSON.stringify({ offline: true, url, uid, id }));
  },
  /** Calls `listener` when the student is back from a class. Returns a function that removes the listener. */
  onReturn(listener: () => void) {
    // The client sends this event only if the student leaves by the room's page. If the window is closed instead, this
    // page becomes visible.
    const onVisibilityChange = () => document.hidden || listener();
    dacet?.addEventListener('OnExitVideoShow', listener);
    document.addEventListener('visibilitychange', onVisibilityChange);
    return () => {
      dacet?.removeEventListener('OnExitVideoShow', listener);
      document.removeEventListener('visibilitychange', onVisibilityChange);
    };
  },

  minimise: () => dacet?.invokeMethod('Mini'),
  maximise: () => dacet?.invokeMethod('Max'),
  /** Compares sizes, because the desktop can maximise the window, too, and then only the page's size tells it. */
  onMaximised: (listener: (isMaximised: boolean) => void) =>
    addEventListener('resize', () =>
      listener(
        outerWidth > screen.availWidth - MAX_FRAME_SIZE.width &&
          outerHeight > screen.availHeight - MAX_FRAME_SIZE.height,
      ),
    ),
  quit: () => dacet?.invokeMethod('ExitStudentInfo'),

  /** Asks the client for its version. */
  getVersion: () =>
    new Promise<string>(resolve => {
      dacet?.addEventListener('RetGetAppInfo', ({ appVersion }: { appVersion?: string }) =>
        resolve(appVersion ?? ''),
      );
      dacet?.invokeMethod('GetAppInfo');
    }),

  listDownloads: (uid: string) =>
    new Promise<DownloadedLesson[]>(resolve => {
      if (!dacet) return resolve([]);
      fileManager ??= createManager('FileManager');
      fileManager.getLectureTotalCache(
        { uid, type: 'list' },
        (answer: { data?: { fileList?: DownloadedLesson[] } }) => resolve(answer.data?.fileList ?? []),
      );
    }),
  download(lesson: RecordedLesson | OlderLesson, listener: (event: DownloadEvent) => void) {
    downloadManager ??= createManager('LectureDownloadManager');
    // A plain copy: the record is a reactive object of Vue, which can't be sent to the client.
    downloadManager?.startDownload(JSON.parse(JSON.stringify(lesson)), listener);
  },
  pauseDownload(id: string, listener: () => void) {
    downloadManager ??= createManager('LectureDownloadManager');
    downloadManager?.stopDownload(id, listener);
  },
  /**
   * Saves a lesson's notes in a folder that the student chooses, then calls `onSaved`. If something goes wrong, the
   * client itself tells the student.
   */
  saveNotes({ notes }: RecordedLesson | OlderLesson, onSaved: () => void) {
    downloadManager ??= createManager('LectureDownloadManager');
    downloadManager?.downloadNotes({ ...notes }, ({ type }: DownloadEvent) => type === 'done' && onSaved());
  },
  removeDownload: (uid: string, id: string) =>
    new Promise<void>(resolve => {
      fileManager ??= createManager('FileManager');
      fileManager?.removeLecture({ uid, fileList: [id] }, () => resolve());
    }),
};
