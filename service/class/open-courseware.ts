import type { ClassSignal } from '../../src/vocabulary';
import { coursewareNames, signalNumber } from '../courseware/catalogue';

/** What a student who comes late has to be shown: by courseware, the places of the signals that made it as it is. */
export function openCourseware(signals: readonly ClassSignal[]): Map<string, number[]> {
  const open = new Map<string, number[]>();
  for (const [place, { sig_no }] of signals.entries()) {
    for (const name of coursewareNames) {
      if (sig_no === signalNumber(name, 'Close')) open.delete(name);
      // A new state, or a new question, makes the signals before it pointless.
      if (sig_no === signalNumber(name, 'Bootstrap') || sig_no === signalNumber(name, 'Update')) {
        open.set(name, [place]);
      }
      if (sig_no === signalNumber(name, 'Normal')) open.get(name)?.push(place);
    }
  }
  return open;
}
