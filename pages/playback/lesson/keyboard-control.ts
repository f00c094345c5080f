/** The lesson by keyboard: space pauses it, arrows go back and forth, further while they are held. */
import { onBeforeUnmount, onMounted } from 'vue';
import type { VodPlayerPage } from './vod-player-page';

/** Seconds. */
const STEP = 10;
const STEP_HELD = 15;
const SPACE_PAUSE_MS = 500;
const DIRECTIONS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1 };

interface Needs {
  page: VodPlayerPage;
  /** A question wants the keyboard, or the lesson can't be steered. */
  isBusy(): boolean;
  onKey(event: KeyboardEvent): void;
}

export function useKeyboard({ page, isBusy, onKey }: Needs): void {
  const held = new Set<string>();
  let spaceReleased = Number.NEGATIVE_INFINITY;

  function keyboardControl(event: KeyboardEvent): void {
    const { key, target, repeat } = event;
    held.add(key);
    // Space belongs to a button that has the focus, and to an open dialog.
    const isTaken = target instanceof HTMLButtonElement || document.querySelector('[role=dialog]') !== null;
    if (held.size > 1 || isBusy() || (isTaken && key === ' ')) return;
    onKey(event);
    const direction = DIRECTIONS[key];
    if (direction) page.keyboardSeek(direction * (repeat ? STEP_HELD : STEP));
    if (key === ' ' && !repeat && performance.now() - spaceReleased >= SPACE_PAUSE_MS) {
      page.resumeOrPause(!page.state.isPlay);
    }
  }
  function release({ key }: KeyboardEvent): void {
    if (key === ' ') spaceReleased = performance.now();
    held.clear();
  }
  /** Forgets held keys when the window loses the focus: their `keyup` events go to another window. */
  const forget = () => held.clear();

  onMounted(() => {
    addEventListener('keydown', keyboardControl);
    addEventListener('keyup', release);
    addEventListener('blur', forget);
  });
  onBeforeUnmount(() => {
    removeEventListener('keydown', keyboardControl);
    removeEventListener('keyup', release);
    removeEventListener('blur', forget);
  });
}
