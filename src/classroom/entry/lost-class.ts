/** The class that a dying browser has taken along: the client starts again and leads its student back into it. */
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { sleep } from '../../base/tools/tasks';
import { LocalDataKey } from '../../vocabulary';
import { studentsWindows } from '../../windows/tool-windows';

/** A lost class is forgotten after this: the student has done something else meanwhile. Milliseconds. */
const WORTH_RETURNING = 5 * 60_000;
/** The way back waits so long for the launch window to go, which it does when the home page is there. Milliseconds. */
const HOME_LIMIT = 15_000;
const LOOK_AGAIN = 100;

interface LostClass {
  request: unknown[];
  uid: string;
  at: number;
}

const currentUid = () => String(appState.getState(STATE.USER.UID));

export const lostClass = {
  remember(request: unknown[]): void {
    localData.set(LocalDataKey.LOST_CLASS, { request, uid: currentUid(), at: Date.now() });
  },

  /** The request by which this student had entered the class. */
  read(): unknown[] | undefined {
    const lost = localData.get(LocalDataKey.LOST_CLASS) as LostClass | undefined;
    const isRecent = lost && Math.abs(Date.now() - lost.at) < WORTH_RETURNING;
    return isRecent && lost.uid === currentUid() ? lost.request : undefined;
  },

  /** The student is in class again: until then the client may die once more. */
  forget(): void {
    if (localData.get(LocalDataKey.LOST_CLASS)) localData.del(LocalDataKey.LOST_CLASS);
  },
};

/** False when the student is already on his way to something else. */
export async function isHomeAlone(): Promise<boolean> {
  const end = performance.now() + HOME_LIMIT;
  while (studentsWindows().length > 1 && performance.now() < end) await sleep(LOOK_AGAIN);
  return studentsWindows().length === 1;
}
