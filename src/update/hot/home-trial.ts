/**
 * The running client's part in the trial of a new version: makes the home page call the client, and reports the
 * outcome.
 */
import { isOnTrial, reportToTrial } from '../../base/files/program-trial';
import { HotUpdateLog } from '../../base/log/logger';
import { isErrorPage } from '../../home/home-address';
import { isOwnPage } from '../../network/rights/service-pages';
import { application, windows } from '../../shell';
import type { Page, Window } from '../../shell/types';

/** Makes a page call the client, because it may make no call by itself while nobody is signed in. */
const CALL_SCRIPT = `DacetClient.invokeMethod('TESTMETHOD')`;
/** A busy computer may need this long for that call. */
const CALL_LIMIT_MS = 5000;
/** A window has to open within this time. The launch window opens as soon as the shell is ready. */
const WINDOW_LIMIT_MS = 10_000;

/** "silent": the home page has had enough time to call the client, but has not done so. */
let homePageState: 'expected' | 'silent' | 'called' = 'expected';

/**
 * Gives up a new version that opens no window. Called once, when the shell is ready: a start-up that breaks off here
 * never comes to `startHomeTrial`.
 */
export function quitTrialWithoutWindow(): void {
  if (!isOnTrial()) return;
  const checkWindows = () =>
    homePageState === 'expected' && windows.all().length === 0 && quitFailedVersion();
  setTimeout(checkWindows, WINDOW_LIMIT_MS).unref();
}

/** Called once, when the home window should be there. */
export function startHomeTrial(window: Window | undefined): void {
  const reason = process.env.VELMORA_WAY_BACK;
  if (reason) HotUpdateLog.error('the version before runs instead of the newer one:', reason);
  if (!isOnTrial()) return;
  if (window && !window.isDestroyed) requestCall(window.page);
  else quitFailedVersion();
}

/** Quits a version that has no home window: the student could not close it, and it would block the next start. */
function quitFailedVersion(): void {
  // The student has closed the client while it started, and the home window with it.
  if (application.isQuitting) return;
  HotUpdateLog.error('the new version has no home window, and ends');
  reportToTrial('failed');
  application.quit();
}

function requestCall(page: Page): void {
  const callClient = () =>
    page
      .executeJavaScript(CALL_SCRIPT)
      .catch(error => HotUpdateLog.error('the home page can not call the client:', error))
      .finally(() => setTimeout(noteSilence, CALL_LIMIT_MS).unref());
  page.on('did-finish-load', () => {
    if (isOwnPage(page.url)) void callClient();
    // Where the service sends its students elsewhere, that page can't call, whatever version this is.
    else reportToTrial('no home');
  });
  void callClient();
}

function noteSilence(): void {
  if (homePageState === 'expected') homePageState = 'silent';
}

/**
 * Called when a page has called the client. The error page shows that the client works, but not that it finds its
 * service.
 */
export function reportTrialCall({ url }: Page): void {
  homePageState = 'called';
  reportToTrial(isErrorPage(url) ? 'no home' : 'called');
}

/**
 * Called when the client quits normally. If its home page has called, this doesn't count against a new version. If the
 * page had no time to call, the start proves nothing: the student may have changed their mind, or given up on a version
 * that never shows the page, or the version may have quit by itself. If the page was silent, the start counts as
 * failed.
 */
export function reportTrialQuit(): void {
  if (homePageState !== 'silent') reportToTrial(homePageState === 'called' ? 'excused' : 'no home');
}
