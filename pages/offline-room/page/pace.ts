/** Limits how often the player is called while the student seeks, and formats the time of a lesson. */
import { twoDigits } from '../../kit/two-digits';

/**
 * Runs the first call at once. Of the calls that follow it within `wait` milliseconds of each other only the last one
 * runs, as soon as they pause.
 */
export function firstAndLast<Values extends unknown[]>(action: (...values: Values) => unknown, wait: number) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waiting: Values | undefined;
  const rest = () => {
    timer = undefined;
    if (waiting) run(...waiting);
  };
  function run(...values: Values): void {
    waiting = undefined;
    timer = setTimeout(rest, wait);
    action(...values);
  }
  return (...values: Values): void => {
    if (timer === undefined) run(...values);
    else {
      clearTimeout(timer);
      timer = setTimeout(rest, wait);
      waiting = values;
    }
  };
}

/** "04:05", from an hour on "1:04:05". */
export function formatPlayTime(seconds: number): string {
  const rest = `${twoDigits((seconds % 3600) / 60)}:${twoDigits(seconds % 60)}`;
  return seconds < 3600 ? rest : `${Math.floor(seconds / 3600)}:${rest}`;
}
