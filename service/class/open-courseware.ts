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
      const start = signalNumber(name, 'Bootstrap');
      if (sig_no === signalNumber(name, 'Close')) open.delete(name);
      if (sig_no === start) open.set(name, [place]);
      // A change sets the whole state, so of the signals before it only the start is still needed.
      if (sig_no === signalNumber(name, 'Update')) {
        const before = open.get(name) ?? [];
        open.set(name, [...before.filter(at => signals[at]!.sig_no === start), place]);
      }
      if (sig_no === signalNumber(name, 'Normal')) open.get(name)?.push(place);
    }
  }
  return open;
}
