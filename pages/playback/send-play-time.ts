/**
 * Notes in the client's log how long the student has been watching. Each stretch of playing has a start time of its
 * own. A record every few minutes, and one at the end, says how long the stretch is by then.
 */
import { writeClientLog } from './client-log';
import { getUrlParam } from './page-query';

const LOG_INTERVAL_MS = 180_000;
let startTime = 0;
/** Set while a stretch runs. */
let timer: ReturnType<typeof setInterval> | undefined;

function logStretch(): void {
  const data = { lessonId: getUrlParam('lessonId'), bt: startTime, et: Date.now() };
  writeClientLog({ pid: 'playback', event: 'inclass', data });
}

/** The player also reports a start after each seek and stall: what was watched before is noted first. */
export function send(): void {
  stop();
  startTime = Date.now();
  timer = setInterval(logStretch, LOG_INTERVAL_MS);
}

/** Does nothing if no stretch runs: a pause before the student leaves isn't time spent watching. */
export function stop(): void {
  if (timer === undefined) return;
  logStretch();
  clearInterval(timer);
  timer = undefined;
}
