/** The desktop client, as far as the home page uses it. In a plain browser there is none, and the page says so. */
import type { DacetClientApi } from '../../src/bridge/page/api';
import type { Lesson } from '../week';

const dacet = (globalThis as { DacetClient?: DacetClientApi }).DacetClient;

export interface DownloadedLesson {
  id: string;
  name?: string;
  current: number;
  total: number;
}

/** What the desktop's own frame may take of the screen. */
const FRAME = 60;

export const client = {
  isThere: dacet !== undefined,

  signIn: (tel: string, uid: string, cookie: string) => dacet?.invokeMethod('Login', tel, uid, cookie),
  signOut: () => dacet?.invokeMethod('LogOut'),

  enterClass({ lessonId, courseId, kind, enter }: Lesson) {
    dacet?.invokeMethod('GetCourseInfo', JSON.stringify({ lessonId, courseId }));
    dacet?.invokeMethod('GoClassRoom', kind === 'web' ? enter : JSON.stringify({ enter }));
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
      listener(outerWidth > screen.availWidth - FRAME && outerHeight > screen.availHeight - FRAME),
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
      const files = dacet.openContextBridge ? dacet.FileManager : new dacet.FileManager();
      files.getLectureTotalCache(
        { uid, type: 'list' },
        (answer: { data?: { fileList?: DownloadedLesson[] } }) => resolve(answer.data?.fileList ?? []),
      );
    }),
};
