/** Remembers the class that was open when the browser died, so that the restarted client can lead the student back. */
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { sleep } from '../../base/tools/tasks';
import { LocalDataKey } from '../../vocabulary';
import { listStudentsWindows } from '../../windows/tool-windows';

/** A lost class is forgotten after this: the student has done something else meanwhile. */
const RETURN_LIMIT_MS = 5 * 60_000;
/** How long to wait for the launch window to close, which it does when the home page is there. */
const HOME_LIMIT_MS = 15_000;
const CHECK_INTERVAL_MS = 100;

interface LostClass {
  request: unknown[];
  uid: string;
  at: number;
}

const getCurrentUid = () => String(appState.getState(STATE.USER.UID));

export const lostClass = {
  remember(request: unknown[]): void {
    localData.set(LocalDataKey.LOST_CLASS, { request, uid: getCurrentUid(), at: Date.now() });
  },

  /** The request by which this student had entered the class. */
  read(): unknown[] | undefined {
    const lastClass = localData.get(LocalDataKey.LOST_CLASS) as LostClass | undefined;
    const isRecent = lastClass && Math.abs(Date.now() - lastClass.at) < RETURN_LIMIT_MS;
    return isRecent && lastClass.uid === getCurrentUid() ? lastClass.request : undefined;
  },

  /** To be called only when the student is in class again: the client may die once more on the way. */
  forget(): void {
    if (localData.get(LocalDataKey.LOST_CLASS)) localData.del(LocalDataKey.LOST_CLASS);
  },
};

/** Resolves to true when only the home window is open, to false when the student is on the way to something else. */
export async function isHomeAlone(): Promise<boolean> {
  const deadline = performance.now() + HOME_LIMIT_MS;
  while (listStudentsWindows().length > 1 && performance.now() < deadline) await sleep(CHECK_INTERVAL_MS);
  return listStudentsWindows().length === 1;
}
