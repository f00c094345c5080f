import { appState, STATE } from '../../base/store/state-hub';
import { desktop } from '../../shell';
import type { Unsubscribe } from '../../shell/types';

const NO_BLOCKER_ID = -1;

let allowSleep: Unsubscribe | undefined;
let lastBlockerId = 0;

/** Keeps the display on until the room is left, because nobody touches the mouse during a lesson. */
export const displayAwake = {
  /** Whether a class or a downloaded lesson is open. */
  get isOn(): boolean {
    return allowSleep !== undefined;
  },

  start(): void {
    // When one class follows another, the display could go off between two blockers.
    if (allowSleep) return;
    allowSleep = desktop.blockDisplaySleep();
    lastBlockerId += 1;
    appState.setState(STATE.APP.PREVENT_SLEEP_ID, lastBlockerId);
  },

  stop(): void {
    allowSleep?.();
    allowSleep = undefined;
    appState.setState(STATE.APP.PREVENT_SLEEP_ID, NO_BLOCKER_ID);
  },
};
