/**
 * Notes in the client's log how long the student has been watching. Each stretch of playing has a beginning of its own;
 * its records, one every few minutes and one at its end, tell how long it has grown.
 */
import { clientLog } from './client-log';
import { getUrlParam } from './page-query';

const INTERVAL = 180_000;
let start = 0;
/** Set while a stretch runs. */
let timer: ReturnType<typeof setInterval> | undefined;

function beat(): void {
  const data = { lessonId: getUrlParam('lessonId'), bt: start, et: Date.now() };
  clientLog({ pid: 'playback', event: 'inclass', data });
}

/** The player also tells of a start after each jump and stall: what was watched before is noted first. */
export function send(): void {
  stop();
  start = Date.now();
  timer = setInterval(beat, INTERVAL);
}

/** Does nothing when nothing runs: the pause before the student leaves isn't watched. */
export function stop(): void {
  if (timer === undefined) return;
  beat();
  clearInterval(timer);
  timer = undefined;
}
