/** The lesson by keyboard: space pauses it, arrows go back and forth, Escape leaves full screen. */
import { onBeforeUnmount, onMounted } from 'vue';
import { throttleAction } from '../../kit/debounce';
import type { LessonPlayback } from './lesson-playback';
import type { Panel } from './panel';
import type { Seeking } from './seeking';

/** One press of an arrow moves the lesson this far. */
const STEP_SECONDS = 10;
/** An arrow key that is held longer doesn't move the lesson. */
const SHORT_PRESS_MS = 1000;
const SPACE_PAUSE_MS = 500;
const ARROW_STEPS: Readonly<Record<string, number>> = { ArrowLeft: -STEP_SECONDS, ArrowRight: STEP_SECONDS };

interface Controls {
  playback: LessonPlayback;
  panel: Panel;
  seeking: Seeking;
  isDragging(): boolean;
  leaveFullScreen(): void;
}

export function useKeys({ playback, panel, seeking, isDragging, leaveFullScreen }: Controls): void {
  const { state } = playback;
  let arrowPressedAt: number | undefined;
  /** Whether Escape was pressed outside a dialog. On `keyup` a dialog may have closed, and full screen must stay. */
  let isEscapeForLesson = false;

  const togglePlayback = throttleAction(
    () => (state.isPaused ? playback.play() : playback.pause()),
    intervalMs => console.log('[CourseProgress]', intervalMs / 1000, '秒内不能连续切换播放/暂停'),
    SPACE_PAUSE_MS,
  );
  const isKeyForLesson = () =>
    !state.courseLoading && !isDragging() && !document.querySelector('[role=dialog]');

  function onKeyDown({ key }: KeyboardEvent): void {
    isEscapeForLesson = key === 'Escape' && isKeyForLesson();
    if (!isKeyForLesson() || !ARROW_STEPS[key] || arrowPressedAt !== undefined) return;
    arrowPressedAt = performance.now();
    seeking.begin(ARROW_STEPS[key] > 0);
  }

  function finishArrow(step: number): void {
    const isShortPress = performance.now() - (arrowPressedAt ?? 0) < SHORT_PRESS_MS;
    arrowPressedAt = undefined;
    const position = state.currentSecond + (isShortPress ? step : 0);
    seeking.end();
    playback.seek(Math.min(state.maxDuration, Math.max(0, position)));
  }

  function onKeyUp({ key, target }: KeyboardEvent): void {
    const step = ARROW_STEPS[key];
    if (step && arrowPressedAt !== undefined) finishArrow(step);
    else if (!isKeyForLesson()) return;
    else if (key === 'Escape' && isEscapeForLesson) leaveFullScreen();
    // If a button has the focus, space presses that button.
    else if (key === ' ' && !(target instanceof HTMLButtonElement)) togglePlayback();
    panel.showForAWhile();
  }

  /** Ends a seek when the window loses the focus: the `keyup` event goes to another window. */
  const onBlur = () => arrowPressedAt !== undefined && finishArrow(0);

  /** Keeps the focus away from buttons that are clicked: space would press them again. */
  function onMouseDown(event: MouseEvent): void {
    if ((event.target as Element).closest('button')) event.preventDefault();
  }

  onMounted(() => {
    // In the capture phase, to run before the listener that closes a dialog.
    addEventListener('keydown', onKeyDown, true);
    addEventListener('keyup', onKeyUp);
    addEventListener('blur', onBlur);
    addEventListener('mousedown', onMouseDown);
  });
  onBeforeUnmount(() => {
    removeEventListener('keydown', onKeyDown, true);
    removeEventListener('keyup', onKeyUp);
    removeEventListener('blur', onBlur);
    removeEventListener('mousedown', onMouseDown);
  });
}
