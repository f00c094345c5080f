/** A seek under way, by pointer or by key: the page shows where it leads, and the lesson follows when it ends. */
import { reactive } from 'vue';
import { limitToFirstAndLast } from '../page/pace';
import type { LessonPlayback } from './lesson-playback';
import type { Panel } from './panel';

const SEEK_PAUSE_MS = 300;

export function useSeeking(playback: LessonPlayback, panel: Panel) {
  const seekState = reactive({ isActive: false, isForward: true });
  let startPosition = 0;
  const seekSoon = limitToFirstAndLast(
    (position: number, askedAt: number) => playback.seek(position, askedAt),
    SEEK_PAUSE_MS,
  );
  return {
    seekState,
    seekSoon,
    begin(isForward = true): void {
      playback.holdPosition();
      startPosition = playback.state.currentSecond;
      Object.assign(seekState, { isActive: true, isForward });
      panel.hold();
    },
    moveTo(position: number): void {
      if (position !== startPosition) seekState.isForward = position > startPosition;
      playback.state.currentSecond = position;
    },
    end(): void {
      seekState.isActive = false;
      playback.releasePosition();
      panel.release();
    },
  };
}
export type Seeking = ReturnType<typeof useSeeking>;
