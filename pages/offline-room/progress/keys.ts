/** The lesson by keyboard: space pauses it, arrows go back and forth, Escape leaves full screen. */
import { onBeforeUnmount, onMounted } from 'vue';
import { throttleAction } from '../../kit/debounce';
import type { LessonPlayback } from './lesson-playback';
import type { Panel } from './panel';
import type { Seeking } from './seeking';

/** Seconds that one press of an arrow goes. */
const STEP = 10;
/** Milliseconds. An arrow key that is held longer doesn't move the lesson. */
const QUICK = 1000;
const SPACE_PAUSE_MS = 500;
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
  /** When the held arrow key was pressed. */
  let pressed: number | undefined;
  /** Whether Escape was pressed outside a dialog. On `keyup` a dialog may have closed, and full screen must stay. */
  let isEscapeOurs = false;

  const toggle = throttleAction(
    () => (state.isPaused ? playback.play() : playback.pause()),
    interval => console.log('[CourseProgress]', interval / 1000, '秒内不能连续切换播放/暂停'),
    SPACE_PAUSE_MS,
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
    const position = state.currentSecond + (isQuick ? step : 0);
    seeking.end();
    playback.seek(Math.min(state.maxDuration, Math.max(0, position)));
  }

  function keyup({ key, target }: KeyboardEvent): void {
    const step = ARROWS[key];
    if (step && pressed !== undefined) finishArrow(step);
    else if (!isOurs()) return;
    else if (key === 'Escape' && isEscapeOurs) leaveFullScreen();
    // If a button has the focus, space presses that button.
    else if (key === ' ' && !(target instanceof HTMLButtonElement)) toggle();
    panel.showForAWhile();
  }

  /** Ends a seek when the window loses the focus: the `keyup` event goes to another window. */
  const blur = () => pressed !== undefined && finishArrow(0);

  /** Keeps the focus away from buttons that are clicked: space would press them again. */
  function mousedown(event: MouseEvent): void {
    if ((event.target as Element).closest('button')) event.preventDefault();
  }

  onMounted(() => {
    // In the capture phase, to run before the listener that closes a dialog.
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
