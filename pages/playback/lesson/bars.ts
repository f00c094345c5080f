/** The bars with the controls: they come with the pointer and the keys, and go when nothing moves. */
import { onBeforeUnmount, onMounted, ref } from 'vue';

const SHOWN_MS = 2000;

export function useBars(isInBars: (target: Node) => boolean) {
  const progressHide = ref(false);
  let hideTimer: ReturnType<typeof setTimeout> | undefined;
  let lastX: number | undefined;

  function hideProgress({ target }: Event): void {
    progressHide.value = false;
    clearTimeout(hideTimer);
    if (target instanceof Node && isInBars(target)) return;
    hideTimer = setTimeout(hideBars, SHOWN_MS);
  }
  function hideBars(): void {
    clearTimeout(hideTimer);
    progressHide.value = true;
  }
  /** Some systems send `pointermove` for a pointer that rests. */
  function onPointerMove(event: PointerEvent): void {
    if (event.clientX === lastX) return;
    lastX = event.clientX;
    hideProgress(event);
  }
  onMounted(() => {
    addEventListener('pointermove', onPointerMove);
    // A finger that taps doesn't move.
    addEventListener('pointerdown', hideProgress);
  });
  onBeforeUnmount(() => {
    clearTimeout(hideTimer);
    removeEventListener('pointermove', onPointerMove);
    removeEventListener('pointerdown', hideProgress);
  });
  return { progressHide, hideProgress, hideBars };
}
