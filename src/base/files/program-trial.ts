/**
 * A new version of the installed client is on trial until its home page has called the client, and the client was still
 * there half a minute after its start. Until then the version before stays on the disk, and starts instead when too much
 * speaks against the new one. So many starts in a row are too many:
 *
 *   2  ended by itself, whether the page had called or not
 *   2  half a minute without a call
 *   4  killed or switched off before a call: nobody can say why any more
 *   8  before a call, closed by the student or ended by a full disk; or the service could not be had
 *
 * The program's start script is the judge, and keeps the notes. The client that it starts only tells it what has happened.
 */
import { appendFileSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';

export type Outcome = 'called' | 'failed' | 'excused' | 'no start';

/** Notes are letters, in the order in which things happened. */
const [BEGUN, CALLED, GOOD] = ['b', 'c', 'g'];
const BEFORE_CALL = { failed: 'f', excused: 'x', 'no start': 'n' };
const AFTER_CALL = { failed: 'F', excused: 'w', 'no start': 'w' };
const TOO_MUCH = 8;

/** By then a client that works shows at least why the home page can't be had (ms). */
const WATCHED = 30_000;

/** Here the client finds its judge, in the process that both share. */
export const JUDGE = '__velmoraTrial';
const shared = globalThis as { [JUDGE]?: (outcome: Outcome) => void };

export const isOnTrial = (): boolean => shared[JUDGE] !== undefined;

/** Where nothing is on trial this does nothing. */
export const tellTrial = (outcome: Outcome): void => shared[JUDGE]?.(outcome);

export function beginTrial(program: string): void {
  if (isGood(program)) return;
  note(program, BEGUN);
  let hasCalled = false;
  let isOver = false;
  const end = (letter: string) => {
    if (!isOver) note(program, letter);
    isOver = true;
  };
  shared[JUDGE] = outcome => {
    if (outcome !== 'called') return end((hasCalled ? AFTER_CALL : BEFORE_CALL)[outcome]);
    // Late, but there.
    if (!hasCalled) note(program, isOver ? GOOD : CALLED);
    hasCalled = true;
  };
  process.once('exit', () => tellTrial('failed'));
  setTimeout(() => end(hasCalled ? GOOD : BEFORE_CALL.failed), WATCHED).unref();
}

/** Another version goes on in this process: what it tells is not about the one on trial. */
export function endTrial(outcome: Outcome): void {
  tellTrial(outcome);
  delete shared[JUDGE];
}

const isGood = (program: string): boolean => notesOn(program).includes(GOOD);

/** Whether the version before should start. */
export const isDoubted = (program: string): boolean => !isGood(program) && doubtsOf(program) >= TOO_MUCH;

/** The higher, the better to go back to. */
export function standingOf(program: string): number {
  if (isGood(program)) return 2 * TOO_MUCH;
  return (notesOn(program).includes(CALLED) ? TOO_MUCH : 0) - doubtsOf(program);
}

/** What speaks against a version, in eighths of the way back. */
function doubtsOf(program: string): number {
  const sinceGoodEnd = notesOn(program).split(AFTER_CALL.excused).at(-1)!;
  const sinceCall = sinceGoodEnd.split(CALLED).at(-1)!;
  const count = (notes: string, what: RegExp) => notes.match(what)?.length ?? 0;
  // Two clients may have been started at once.
  const cutOff = Math.max(count(sinceCall, /b/g) - count(sinceCall, /[fxn]/g), 0);
  return 4 * count(sinceGoodEnd, /f/gi) + 2 * cutOff + count(sinceCall, /x/g);
}

/** An installer gives the version that it brings another chance: its start script has notes of its own. */
function notesFile(program: string): string {
  const { birthtimeMs, mtimeMs } = statSync(process.execPath);
  return join(program, `trial-${Math.round(birthtimeMs)}-${Math.round(mtimeMs)}`);
}

function notesOn(program: string): string {
  try {
    return readFileSync(notesFile(program), 'utf8');
  } catch {
    return '';
  }
}

/** A disk that takes nothing more keeps nobody from starting. */
function note(program: string, letter: string): void {
  try {
    appendFileSync(notesFile(program), letter);
  } catch (error) {
    console.error('the trial of a new version cannot be noted:', error);
  }
}
