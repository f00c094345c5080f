/** A seek under way, by pointer or by key: the page shows where it leads, and the lesson follows when it ends. */
import { reactive } from 'vue';
import { firstAndLast } from '../page/pace';
import type { LessonPlayback } from './lesson-playback';
import type { Panel } from './panel';

const PAUSE_MS = 300;

export function useSeeking(playback: LessonPlayback, panel: Panel) {
  const seeking = reactive({ isOn: false, isForward: true });
  let from = 0;
  const seekSoon = firstAndLast((position: number) => playback.seek(position), PAUSE_MS);
  return {
    seeking,
    seekSoon,
    begin(isForward = true): void {
      playback.hold();
      from = playback.state.currentSecond;
      Object.assign(seeking, { isOn: true, isForward });
      panel.hold();
    },
    moveTo(position: number): void {
      if (position !== from) seeking.isForward = position > from;
      playback.state.currentSecond = position;
    },
    end(): void {
      seeking.isOn = false;
      playback.release();
      panel.release();
    },
  };
}
export type Seeking = ReturnType<typeof useSeeking>;
