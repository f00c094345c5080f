import type { ClassSignal } from '../../src/vocabulary';
import { coursewareNames, signalNumber } from '../courseware/catalogue';

/**
 * The courseware that is open after these signals, for students who come late. Each name has the indexes of the
 * signals that led to its present state.
 */
export function openCourseware(signals: readonly ClassSignal[]): Map<string, number[]> {
  const open = new Map<string, number[]>();
  for (const [place, { sig_no }] of signals.entries()) {
    for (const name of coursewareNames) {
      if (sig_no === signalNumber(name, 'Close')) open.delete(name);
      // A start or an update sets the whole state, so the signals before it are no longer needed.
      if (sig_no === signalNumber(name, 'Bootstrap') || sig_no === signalNumber(name, 'Update')) {
        open.set(name, [place]);
      }
      if (sig_no === signalNumber(name, 'Normal')) open.get(name)?.push(place);
    }
  }
  return open;
}
