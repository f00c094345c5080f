/** What the client does when it can't go on. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { reportToTrial } from '../src/base/files/program-trial';
import { inBackground } from '../src/base/log/background';
import { localData } from '../src/base/store/local-data';
import { isWindows } from '../src/base/tools/environment';
import { application, desktop } from '../src/shell';
import { showErrorBoxSync } from '../src/shell/desktop/dialogs';
import { ShellError } from '../src/shell/tools/errors';
import { rmSync } from '../src/shell/tools/held-files';
import { LocalDataKey } from '../src/vocabulary';
import { REASONS_BY_CODE, type Reason, SENTENCES } from './failure-sentences';

/** When the browser dies again within this time, another start of the client would not help. */
const REPEATED_LOSS_MS = 60_000;

/** Size of the file that tests the disk. A tiny one would still fit on a disk that is nearly full. */
const TEST_FILE_BYTES = 100_000;

let isRestarting = false;

/** Tells the student why the client closes; the box stays when the client has gone. */
export function showFatalError(error: unknown): void {
  if (isRestarting) return;
  const reason = reasonOf(error);
  const text = SENTENCES[reason];
  // Doesn't count against a new version, because any version would end here.
  if (Object.values(REASONS_BY_CODE).includes(reason)) reportToTrial('excused');
  // The cause may be a missing browser, or a new version that starts it wrongly. A start of the version before will tell.
  else if (reason === 'no-browser') reportToTrial('no home');
  // Windows ends a program's child processes with it, and the box is one. So there the client shows it last, when
  // everything is saved, and waits until it is closed.
  if (isWindows) process.once('exit', () => showErrorBoxSync('提示', text));
  else inBackground('error box', desktop.showErrorBox('提示', text));
}

/** Tests the data folder first, because a browser that can't write its profile there doesn't say so. */
function reasonOf(error: unknown): Reason {
  const code = findWriteError(application.getPath('userData'));
  // A missing network drive, for example, has codes that are not in the table.
  if (code) return REASONS_BY_CODE[code] ?? 'not-writable';
  if ((error as NodeJS.ErrnoException).code === 'EBUSY') return 'held';
  return error instanceof ShellError && error.kind === 'engine' ? 'no-browser' : 'broken';
}

/** The system's error code if the folder can't be written; "" if it can. */
function findWriteError(folder: string): string {
  const path = join(folder, 'write-test');
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(path, Buffer.alloc(TEST_FILE_BYTES));
    return '';
  } catch (error) {
    return (error as NodeJS.ErrnoException).code ?? '';
  } finally {
    deleteIfPossible(path);
  }
}

/**
 * Never throws, because the student still has to read why the client closes. A virus scanner may have locked the file,
 * and a folder that can't be written refuses this too.
 */
function deleteIfPossible(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch (error) {
    console.error(`"${path}" stays:`, error);
  }
}

/** The browser has died, and all windows with it: the client starts again by itself, once. Returns whether it does. */
export function recoverFromLostBrowser(): boolean {
  // The student has closed the client, or an installer is about to replace it.
  if (application.isQuitting) return false;
  reportToTrial('failed');
  const elapsedMs = Date.now() - Number(localData.get(LocalDataKey.BROWSER_LOST_AT) ?? 0);
  localData.set(LocalDataKey.BROWSER_LOST_AT, Date.now());
  isRestarting = Math.abs(elapsedMs) > REPEATED_LOSS_MS;
  if (isRestarting) application.relaunch();
  else showFatalError(new ShellError('engine', 'the browser dies again and again'));
  return isRestarting;
}
