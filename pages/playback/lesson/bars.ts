/** The bars with the controls: they come with the pointer and the keys, and go when nothing moves. */
import { onBeforeUnmount, onMounted, ref } from 'vue';

const SHOWN_MS = 2000;

export function useBars(isInBars: (target: Node) => boolean) {
  const progressHide = ref(false);
  let hiding: ReturnType<typeof setTimeout> | undefined;
  let lastX: number | undefined;

  function hideProgress({ target }: Event): void {
    progressHide.value = false;
    clearTimeout(hiding);
    if (target instanceof Node && isInBars(target)) return;
    hiding = setTimeout(hide, SHOWN_MS);
  }
  function hide(): void {
    clearTimeout(hiding);
    progressHide.value = true;
  }
  /** Some systems send `pointermove` for a pointer that rests. */
  function follow(event: PointerEvent): void {
    if (event.clientX === lastX) return;
    lastX = event.clientX;
    hideProgress(event);
  }
  onMounted(() => {
    addEventListener('pointermove', follow);
    // A finger that taps doesn't move.
    addEventListener('pointerdown', hideProgress);
  });
  onBeforeUnmount(() => {
    clearTimeout(hiding);
    removeEventListener('pointermove', follow);
    removeEventListener('pointerdown', hideProgress);
  });
  return { progressHide, hideProgress, hide };
}
