/** The lesson by keyboard: space pauses it, arrows go back and forth, Escape leaves full screen. */
import { onBeforeUnmount, onMounted } from 'vue';
import { throttleAction } from '../../kit/debounce';
import type { LessonPlayback } from './lesson-playback';
import type { Panel } from './panel';
import type { Seeking } from './seeking';

/** Seconds that one press of an arrow goes. */
const STEP = 10;
/** Held longer, it goes nowhere. Milliseconds. */
const QUICK = 1000;
const SPACE_PAUSE = 500;
const ARROWS: Readonly<Record<string, number>> = { ArrowLeft: -STEP, ArrowRight: STEP };

interface Controls {
  playback: LessonPlayback;
  panel: Panel;
  seeking: Seeking;
  isDragging(): boolean;
  leaveFullScreen(): void;
}

export function useKeys({ playback, panel, seeking, isDragging, leaveFullScreen }: Controls): void {
  const { state } = playback;
  /** When the arrow that is held went down. */
  let pressed: number | undefined;
  /** Escape may have gone down on a question, which is closed by the time that the key comes up. */
  let isEscapeOurs = false;

  const toggle = throttleAction(
    () => (state.isPaused ? playback.play() : playback.pause()),
    interval => console.log('[CourseProgress]', interval / 1000, '秒内不能连续切换播放/暂停'),
    SPACE_PAUSE,
  );
  const isOurs = () => !state.courseLoading && !isDragging() && !document.querySelector('[role=dialog]');

  function keydown({ key }: KeyboardEvent): void {
    isEscapeOurs = key === 'Escape' && isOurs();
    if (!isOurs() || !ARROWS[key] || pressed !== undefined) return;
    pressed = performance.now();
    seeking.begin(ARROWS[key] > 0);
  }

  function finishArrow(step: number): void {
    const isQuick = performance.now() - (pressed ?? 0) < QUICK;
    pressed = undefined;
    const position = state.currentDuration + (isQuick ? step : 0);
    seeking.end();
    playback.seek(Math.min(state.maxDuration, Math.max(0, position)));
  }

  function keyup({ key, target }: KeyboardEvent): void {
    const step = ARROWS[key];
    if (step && pressed !== undefined) finishArrow(step);
    else if (!isOurs()) return;
    else if (key === 'Escape' && isEscapeOurs) leaveFullScreen();
    // A button that has the keyboard is pressed by it.
    else if (key === ' ' && !(target instanceof HTMLButtonElement)) toggle();
    panel.showForAWhile();
  }

  /** A key that is let go in another window is never heard of here. */
  const blur = () => pressed !== undefined && finishArrow(0);

  /** A button that was clicked would keep the keyboard, and space would press it again. */
  function mousedown(event: MouseEvent): void {
    if ((event.target as Element).closest('button')) event.preventDefault();
  }

  onMounted(() => {
    // Before whoever closes a question.
    addEventListener('keydown', keydown, true);
    addEventListener('keyup', keyup);
    addEventListener('blur', blur);
    addEventListener('mousedown', mousedown);
  });
  onBeforeUnmount(() => {
    removeEventListener('keydown', keydown, true);
    removeEventListener('keyup', keyup);
    removeEventListener('blur', blur);
    removeEventListener('mousedown', mousedown);
  });
}
