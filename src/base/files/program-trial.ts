/**
 * A new version of the installed client is on trial. It passes when its home page has called the client, and the client
 * still runs half a minute after its start. Until then the version before it stays on the disk.
 *
 * A start counts as failed when the client ends by itself, or when half a minute passes without a call of the home
 * page. After two failed starts the version before is started instead.
 *
 * A start proves nothing when the client was killed (even with its home page open), was closed before that page had
 * loaded, or could not load it: the service may be down. After two such starts in a row the version before is started
 * once, to compare. If its home page calls the client, this counts as a failed start of the new version. If not,
 * neither version is at fault.
 *
 * The program's start script decides all this, and keeps notes on the disk. The client that it starts only reports to
 * it what has happened.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { appendSync, readTextSync } from '../../shell/tools/held-files';

/**
 * "excused": the student has closed the client at home, or no version could have started. These words have to stay: the
 * start script of an installed program gets them from newer versions of the client.
 */
export type Outcome = 'called' | 'no home' | 'failed' | 'excused';

/** Notes are letters, in the order in which things happened. */
const NOTE = {
  begun: 'b',
  called: 'c',
  good: 'g',
  wentWrong: 'f',
  excused: 'x',
  closedAtHome: 'w',
  /** The version before has started to compare. */
  comparisonBegun: 'o',
  /** Another client was running, or no version could have started. */
  comparisonCancelled: 'n',
  previousVersionCalled: 'h',
};
const FAULT_LIMIT = 2;

/** How long a start is watched. By then a working client has at least found that it has no home page. */
const TRIAL_DURATION_MS = 30_000;

/** Name of the global function by which the client reports to the start script, which runs in the same process. */
export const REPORT_FUNCTION = '__velmoraTrial';
const globals = globalThis as { [REPORT_FUNCTION]?: (outcome: Outcome) => void };

export const isOnTrial = (): boolean => globals[REPORT_FUNCTION] !== undefined;

/** Reports an outcome to the start script. Does nothing when no version is on trial. */
export const reportToTrial = (outcome: Outcome): void => globals[REPORT_FUNCTION]?.(outcome);

export function beginTrial(programFolder: string): void {
  if (hasPassed(programFolder)) return;
  addNote(programFolder, NOTE.begun);
  let hasCalled = false;
  let isOver = false;
  let hasNoHome = false;
  const finish = (note: string) => {
    if (!isOver && !hasNoHome) addNote(programFolder, note);
    isOver = true;
  };
  globals[REPORT_FUNCTION] = outcome => {
    if (outcome === 'failed') finish(NOTE.wentWrong);
    else if (outcome === 'excused') finish(hasCalled ? NOTE.closedAtHome : NOTE.excused);
    // Nothing is noted, as for a start that was killed, unless the home page comes after all.
    else if (outcome === 'no home') hasNoHome = true;
    else {
      // A call that comes after the time limit still proves that the version works.
      if (!hasCalled) addNote(programFolder, isOver ? NOTE.good : NOTE.called);
      hasCalled = true;
      hasNoHome = false;
    }
  };
  process.once('exit', () => reportToTrial('failed'));
  setTimeout(() => finish(hasCalled ? NOTE.good : NOTE.wentWrong), TRIAL_DURATION_MS).unref();
}

/** Called before another version goes on in this process, whose reports must not count for the one on trial. */
export function endTrial(outcome: Outcome): void {
  reportToTrial(outcome);
  delete globals[REPORT_FUNCTION];
}

/**
 * Called before the previous version goes on in this process, to see if its home page loads where the new one's did not.
 */
export function beginComparison(programFolder: string): void {
  addNote(programFolder, NOTE.comparisonBegun);
  let hasCompared = false;
  globals[REPORT_FUNCTION] = outcome => {
    if (outcome === 'called') addNote(programFolder, NOTE.previousVersionCalled);
    else if (outcome === 'excused' && !hasCompared) addNote(programFolder, NOTE.comparisonCancelled);
    else {
      hasCompared = true;
      return;
    }
    delete globals[REPORT_FUNCTION];
  };
}

const hasPassed = (programFolder: string): boolean => readNotes(programFolder).includes(NOTE.good);

/** Whether the version before this one should be started from now on. */
export const hasFailedTrial = (programFolder: string): boolean =>
  !hasPassed(programFolder) && countFaults(programFolder) >= FAULT_LIMIT;

/** Whether the version before this one should be started once, to compare. */
export function needsComparison(programFolder: string): boolean {
  // Comparisons without a result don't count. Otherwise, each second start of a client that hangs would use one up.
  const notes = readNotes(programFolder).replaceAll(NOTE.comparisonBegun + NOTE.comparisonCancelled, '');
  const newNotes = notesAfter(notes, NOTE.closedAtHome, NOTE.comparisonBegun, NOTE.previousVersionCalled);
  // Notes are counted, because two clients that start at the same time mix theirs.
  const unprovenStarts = count(newNotes, NOTE.begun) - count(newNotes, NOTE.wentWrong, NOTE.excused);
  return !hasPassed(programFolder) && unprovenStarts >= FAULT_LIMIT;
}

/** Ranks the versions that the client could go back to: the higher, the better. */
export function trialRankOf(programFolder: string): number {
  if (hasPassed(programFolder)) return 2 * FAULT_LIMIT;
  return (readNotes(programFolder).includes(NOTE.called) ? FAULT_LIMIT : 0) - countFaults(programFolder);
}

const countFaults = (programFolder: string): number =>
  count(notesAfter(readNotes(programFolder), NOTE.closedAtHome), NOTE.wentWrong, NOTE.previousVersionCalled);

/** What follows the last note of these kinds. */
const notesAfter = (notes: string, ...kinds: string[]): string =>
  notes.slice(Math.max(...kinds.map(kind => notes.lastIndexOf(kind))) + 1);

const count = (notes: string, ...kinds: string[]): number =>
  [...notes].filter(note => kinds.includes(note)).length;

/** Each start script has notes of its own, so a version gets another chance when an installer brings it again. */
function findNotesPath(programFolder: string): string {
  const { birthtimeMs, mtimeMs } = statSync(process.execPath);
  return join(programFolder, `trial-${Math.round(birthtimeMs)}-${Math.round(mtimeMs)}`);
}

function readNotes(programFolder: string): string {
  try {
    return readTextSync(findNotesPath(programFolder));
  } catch {
    return '';
  }
}

/** A note that can't be written, for example on a full disk, doesn't keep the client from starting. */
function addNote(programFolder: string, note: string): void {
  try {
    appendSync(findNotesPath(programFolder), note);
  } catch (error) {
    console.error('the trial of a new version cannot be noted:', error);
  }
}
