/**
 * A new version of the installed client is on trial until its home page has called the client, and the client was still
 * there half a minute after its start. Until then the version before stays on the disk.
 *
 * Two starts that went wrong bring that one back: the new one ended by itself, or half a minute passed without a call.
 *
 * A start that was killed, closed before home was there, or found no home page, proves nothing: the service may be down,
 * and then the new version must not pay for it. After two of these in a row the version before has one start. Only that
 * tells the two apart: where it gets home, the new one was at fault, which counts as a start gone wrong. Where it doesn't,
 * neither can help it.
 *
 * The program's start script is the judge, and keeps the notes. The client that it starts only tells it what has happened.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { appendSync, readTextSync } from '../../shell/tools/held-files';

/** "excused": the student has closed the client at home, or no version could have started. */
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
  compared: 'o',
  otherGotHome: 'h',
};
const TOO_MANY = 2;

/** By then a client that works shows at least why the home page can't be had. Milliseconds. */
const WATCHED = 30_000;

/** Here the client finds its judge, in the process that both share. */
export const JUDGE = '__velmoraTrial';
const shared = globalThis as { [JUDGE]?: (outcome: Outcome) => void };

export const isOnTrial = (): boolean => shared[JUDGE] !== undefined;

/** Where nothing is on trial this does nothing. */
export const tellTrial = (outcome: Outcome): void => shared[JUDGE]?.(outcome);

export function beginTrial(program: string): void {
  if (isGood(program)) return;
  note(program, NOTE.begun);
  let hasCalled = false;
  let isOver = false;
  const end = (letter: string) => {
    if (!isOver) note(program, letter);
    isOver = true;
  };
  shared[JUDGE] = outcome => {
    if (outcome === 'failed') end(NOTE.wentWrong);
    else if (outcome === 'excused') end(hasCalled ? NOTE.closedAtHome : NOTE.excused);
    // Nothing is noted, as for a start that was killed.
    else if (outcome === 'no home') isOver = true;
    else {
      // Late, but there.
      if (!hasCalled) note(program, isOver ? NOTE.good : NOTE.called);
      hasCalled = true;
    }
  };
  process.once('exit', () => tellTrial('failed'));
  setTimeout(() => end(hasCalled ? NOTE.good : NOTE.wentWrong), WATCHED).unref();
}

/** Another version goes on in this process: what it tells is not about the one on trial. */
export function endTrial(outcome: Outcome): void {
  tellTrial(outcome);
  delete shared[JUDGE];
}

/** The version before goes on in this process, to see whether it gets home where `program` did not. */
export function beginComparison(program: string): void {
  note(program, NOTE.compared);
  shared[JUDGE] = outcome => {
    if (outcome !== 'called') return;
    note(program, NOTE.otherGotHome);
    delete shared[JUDGE];
  };
}

const isGood = (program: string): boolean => notesOn(program).includes(NOTE.good);

/** Whether the version before should start from now on. */
export const isDoubted = (program: string): boolean => !isGood(program) && faultsOf(program) >= TOO_MANY;

/** Whether the version before should have one start. */
export function isUnclear(program: string): boolean {
  const sinceTold = notesOn(program)
    .split(/[cwoh]/)
    .at(-1)!;
  // Two clients may have been started at once.
  return !isGood(program) && count(sinceTold, /b/g) - count(sinceTold, /[fx]/g) >= TOO_MANY;
}

/** The higher, the better to go back to. */
export function standingOf(program: string): number {
  if (isGood(program)) return 2 * TOO_MANY;
  return (notesOn(program).includes(NOTE.called) ? TOO_MANY : 0) - faultsOf(program);
}

const faultsOf = (program: string) => count(notesOn(program).split(NOTE.closedAtHome).at(-1)!, /[fh]/g);
const count = (notes: string, what: RegExp) => notes.match(what)?.length ?? 0;

/** An installer gives the version that it brings another chance: its start script has notes of its own. */
function notesFile(program: string): string {
  const { birthtimeMs, mtimeMs } = statSync(process.execPath);
  return join(program, `trial-${Math.round(birthtimeMs)}-${Math.round(mtimeMs)}`);
}

function notesOn(program: string): string {
  try {
    return readTextSync(notesFile(program));
  } catch {
    return '';
  }
}

/** A disk that takes nothing more keeps nobody from starting. */
function note(program: string, letter: string): void {
  try {
    appendSync(notesFile(program), letter);
  } catch (error) {
    console.error('the trial of a new version cannot be noted:', error);
  }
}
