/** Limits how often the player is called while the student seeks, and formats the time of a lesson. */
import { twoDigits } from '../../kit/two-digits';

/**
 * Runs the first call at once. Of the calls that follow it within `waitMs` of each other, only the last one
 * runs, as soon as they pause.
 */
export function limitToFirstAndLast<Values extends unknown[]>(
  action: (...values: Values) => unknown,
  waitMs: number,
) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastValues: Values | undefined;
  const runLast = () => {
    timer = undefined;
    if (lastValues) run(...lastValues);
  };
  function run(...values: Values): void {
    lastValues = undefined;
    timer = setTimeout(runLast, waitMs);
    action(...values);
  }
  return (...values: Values): void => {
    if (timer === undefined) run(...values);
    else {
      clearTimeout(timer);
      timer = setTimeout(runLast, waitMs);
      lastValues = values;
    }
  };
}

/** "04:05", from an hour on "1:04:05". */
export function formatPlayTime(seconds: number): string {
  const minutesAndSeconds = `${twoDigits((seconds % 3600) / 60)}:${twoDigits(seconds % 60)}`;
  return seconds < 3600 ? minutesAndSeconds : `${Math.floor(seconds / 3600)}:${minutesAndSeconds}`;
}
