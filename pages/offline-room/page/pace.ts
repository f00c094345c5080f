/** How often the player hears of a seek under way, and how the time of a lesson is written. */
import { twoDigits } from '../../kit/two-digits';

/** At once; of those that follow each other within `wait` milliseconds the last one too, so that it is never the one that is lost. */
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
