import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { ppapiHandle } from '../base/files/pepper-plugins';
import { inBackground } from '../base/log/background';
import { MainLog } from '../base/log/logger';
import { withinLimit } from '../base/log/within-limit';
import { localData } from '../base/store/local-data';
import { APP_STATE_DEFAULT_VALUES, appState, STATE } from '../base/store/state-hub';
import { messageOf } from '../base/tools/failures';
import { studentAppConfig } from '../config';
import { apmTool } from '../monitoring/senders/apm';
import { doubleCloud, RULES_LIMIT_MS } from '../network/rules/double-cloud';
import { grayControl } from '../settings/gray-control';
import { network, windows } from '../shell';
import type { Page } from '../shell/types';
import { LocalDataKey, TIPS } from '../vocabulary';
import { offlineStorage } from './home-page';
import { handleSameSite, sessionHandle, setDefaultTips } from './session-cookies';
import { upcalls } from './upcalls';

/** [window id, [telephone, uid, value of the session cookie]] */
export type SignInArgs = [
  windowId: number | string,
  user: [telephone?: string, uid?: string | number, cookie?: string],
];

/** Number of the latest sign-in or sign-out. A sign-in that is still under way ends when this number has changed. */
let latestAttempt = 0;

globalEventHub.on(IAppGlobalEventEnumV2.APP_BEFORE_QUIT, () => {
  latestAttempt++;
});

/** The home page has signed a student in: the rest of the client follows. */
export async function handleLogin(
  sender: Page,
  [windowId, user]: SignInArgs,
  isIsolated = false,
): Promise<void> {
  const [, uid = '', cookie = ''] = user;
  if (!Number(uid)) {
    MainLog.error('登录信息中的 uid 不是数字，忽略');
    return;
  }
  if (appState.getState(STATE.USER.HAS_LOGIN) === String(uid)) {
    MainLog.error(`已经登录过了，无需再次登录 ${uid}`);
    // When a session has ended, the page signs the same student in again, with a new one.
    await withinLimit('session', () => sessionHandle.handleLogined(cookie), true);
    await withinLimit('session cookie for other sites', () => handleSameSite(), undefined);
    return;
  }
  const attempt = ++latestAttempt;
  const isOutdated = () => attempt !== latestAttempt;
  // Done before the first `await`, so that a second call for the same student is refused meanwhile.
  rememberUser(uid);

  await withinLimit('session cookie for other sites', () => handleSameSite(), undefined);
  inBackground('plug-in description', ppapiHandle.createPPAPIJson());
  if (isOutdated()) return;
  sender.send('SystemInfo', { ...appState.getState(STATE.APP.QEL_SYS_INFO), fromid: Number(windowId) });
  await withinLimit('session', () => sessionHandle.handleLogined(cookie), true);
  await fetchSettings(uid);
  if (isOutdated()) return;

  const trigger = IAppGlobalEventEnumV2.APP_LOGIN;
  upcalls.checkUpdate({ trigger, uid }).catch(error => {
    MainLog.error('windowAdapter.updateWindow error:', messageOf(error));
  });
  globalEventHub.emit(trigger, { uid });

  const page = windows.byId(Number(windowId))?.page ?? sender;
  const snapshotScript = isIsolated ? offlineStorage() : 'shell_localStorage()';
  await withinLimit('snapshot of the page storage', () => page.executeJavaScript(snapshotScript), undefined);
}

/** Fetches the student's own rules and switches; until they arrive the last ones hold. */
async function fetchSettings(uid: string | number): Promise<void> {
  await Promise.all([
    withinLimit('rules', () => doubleCloud.updateBeforeClassRules(), undefined, RULES_LIMIT_MS),
    withinLimit('gray switches', () => grayControl.whenLogin(uid), undefined, RULES_LIMIT_MS),
  ]);
}

function rememberUser(uid: string | number): void {
  const appInfo = { ...(localData.get(LocalDataKey.APP_INFO) as object | undefined), uid };
  localData.set(LocalDataKey.APP_INFO, appInfo);
  appState.setState(STATE.USER.UID, uid);
  appState.setState(STATE.USER.HAS_LOGIN, String(uid));
  studentAppConfig._setUid(Number(uid));
  reportAs(uid);
}

/** From now on the main process sends its reports and requests under this student's id. */
function reportAs(uid: string | number): void {
  apmTool._updateCommonArgs({ uid });
  appState.setState(STATE.APP.APP_INFO, { ...appState.getState(STATE.APP.APP_INFO), uid });
}

/** Forgets the whole session, so that the same student can sign in again. */
export function handleLogout(): void {
  latestAttempt++;
  for (const key of [STATE.USER.UID, STATE.USER.HAS_LOGIN])
    appState.setState(key, APP_STATE_DEFAULT_VALUES[key]!);
  studentAppConfig._setUid('');
  reportAs('');
  const tips = studentAppConfig._get('tips');
  appState.setState(STATE.USER.COOKIE, tips ? `${TIPS}=${tips}` : '');

  inBackground(
    'clearing cookies',
    network.cookies.clear().then(() => setDefaultTips()),
  );
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_LOGOUT);
}
