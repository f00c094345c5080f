import type { ClassSignal } from '../../src/vocabulary';
import { coursewareNames, signalNumberOf } from '../courseware/catalogue';

/**
 * The courseware that is open after these signals, for students who come late. Each name has the indexes of the
 * signals that led to its present state.
 */
export function findOpenCourseware(signals: readonly ClassSignal[]): Map<string, number[]> {
  const signalIndexes = new Map<string, number[]>();
  for (const [index, { sig_no }] of signals.entries()) {
    for (const name of coursewareNames) {
      const startNumber = signalNumberOf(name, 'Bootstrap');
      if (sig_no === signalNumberOf(name, 'Close')) signalIndexes.delete(name);
      if (sig_no === startNumber) signalIndexes.set(name, [index]);
      // A change sets the whole state, so of the signals before it only the start is still needed.
      if (sig_no === signalNumberOf(name, 'Update')) {
        const earlierIndexes = signalIndexes.get(name) ?? [];
        signalIndexes.set(name, [
          ...earlierIndexes.filter(earlierIndex => signals[earlierIndex]!.sig_no === startNumber),
          index,
        ]);
      }
      if (sig_no === signalNumberOf(name, 'Normal')) signalIndexes.get(name)?.push(index);
    }
  }
  return signalIndexes;
}
