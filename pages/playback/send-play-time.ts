/** Notes how long the student has been watching: from the last start to each record. */
import { clientLog } from './client-log';
import { getUrlParam } from './page-query';

const INTERVAL = 180_000;
let start = Date.now();
let timer: ReturnType<typeof setTimeout> | undefined;

function arm(): void {
  clearTimeout(timer);
  timer = setTimeout(beat, INTERVAL);
}

function beat(): void {
  const data = { lessonId: getUrlParam('lessonId'), bt: start, et: Date.now() };
  clientLog({ pid: 'playback', event: 'inclass', data });
  arm();
}

export function send(): void {
  start = Date.now();
  arm();
}

/** What has been watched until now is noted at once. */
export function stop(): void {
  beat();
  clearTimeout(timer);
}
