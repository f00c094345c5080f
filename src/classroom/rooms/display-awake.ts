import { appState, STATE } from '../../base/store/state-hub';
import { desktop } from '../../shell';
import type { Unsubscribe } from '../../shell/types';

const NOT_HELD = -1;

let letSleep: Unsubscribe | undefined;
let lastId = 0;

/** Keeps the display on until the room is left, because nobody touches the mouse during a lesson. */
export const displayAwake = {
  /** Whether a class or a downloaded lesson is open. */
  get isHeld(): boolean {
    return letSleep !== undefined;
  },

  start(): void {
    // When one class follows another, the display could go off between two blockers.
    if (letSleep) return;
    letSleep = desktop.blockDisplaySleep();
    lastId += 1;
    appState.setState(STATE.APP.PREVENT_SLEEP_ID, lastId);
  },

  stop(): void {
    letSleep?.();
    letSleep = undefined;
    appState.setState(STATE.APP.PREVENT_SLEEP_ID, NOT_HELD);
  },
};
