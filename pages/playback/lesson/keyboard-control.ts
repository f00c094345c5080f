/** The lesson by keyboard: space pauses it, arrows go back and forth, further while they are held. */
import { onBeforeUnmount, onMounted } from 'vue';
import type { VodPlayerPage } from './vod-player-page';

const STEP_SECONDS = 10;
const HELD_STEP_SECONDS = 15;
const MIN_SPACE_INTERVAL_MS = 500;
const DIRECTIONS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1 };

interface Dependencies {
  page: VodPlayerPage;
  /** A question wants the keyboard, or the lesson can't be steered. */
  isBusy(): boolean;
  onKey(event: KeyboardEvent): void;
}

export function useKeyboard({ page, isBusy, onKey }: Dependencies): void {
  const heldKeys = new Set<string>();
  let spaceReleasedAt = Number.NEGATIVE_INFINITY;

  function keyboardControl(event: KeyboardEvent): void {
    const { key, target, repeat } = event;
    heldKeys.add(key);
    // Space belongs to a button that has the focus, and to an open dialog.
    const isSpaceTaken =
      target instanceof HTMLButtonElement || document.querySelector('[role=dialog]') !== null;
    if (heldKeys.size > 1 || isBusy() || (isSpaceTaken && key === ' ')) return;
    onKey(event);
    const direction = DIRECTIONS[key];
    if (direction) page.keyboardSeek(direction * (repeat ? HELD_STEP_SECONDS : STEP_SECONDS));
    if (key === ' ' && !repeat && performance.now() - spaceReleasedAt >= MIN_SPACE_INTERVAL_MS) {
      page.resumeOrPause(!page.state.isPlay);
    }
  }
  function onKeyUp({ key }: KeyboardEvent): void {
    if (key === ' ') spaceReleasedAt = performance.now();
    heldKeys.clear();
  }
  /** Forgets held keys when the window loses the focus: their `keyup` events go to another window. */
  const forgetHeldKeys = () => heldKeys.clear();

  onMounted(() => {
    addEventListener('keydown', keyboardControl);
    addEventListener('keyup', onKeyUp);
    addEventListener('blur', forgetHeldKeys);
  });
  onBeforeUnmount(() => {
    removeEventListener('keydown', keyboardControl);
    removeEventListener('keyup', onKeyUp);
    removeEventListener('blur', forgetHeldKeys);
  });
}
