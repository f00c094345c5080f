import { appState, type MediaClock, STATE } from '../store/state-hub';
import { updateNtpDate } from './clock-check';
import { serverOffset } from './server-offset';

/** The current time by the service's clock, and the media clock that the room's page has reported last. */
export class Time {
  /** Starts the check of our clock and returns at once. */
  _bootstrap(): void {
    updateNtpDate._bootstrap();
  }

  _syncServerTime(date?: string): void {
    serverOffset._syncServerTime(date);
  }

  _getNowTimeStamp(): number {
    return Date.now() + appState.getState(STATE.APP.SERVER_DIFF_TIME);
  }

  _syncMediaTime(data: MediaClock): void {
    appState.setState(STATE.APP.MEDIA_SYNC_TIME, data);
  }

  _getNowMediaTime(): MediaClock {
    return appState.getState(STATE.APP.MEDIA_SYNC_TIME) ?? { ntpOffset: 0, timeStamp: 0 };
  }
}

export const time = new Time();
