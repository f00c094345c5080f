/** The bars with the controls: they come with the pointer and the keys, and go when nothing moves. */
import { onBeforeUnmount, onMounted, ref } from 'vue';

const SHOWN_MS = 2000;

export function useBars(isInBars: (target: Node) => boolean) {
  const areBarsHidden = ref(false);
  let hideTimer: ReturnType<typeof setTimeout> | undefined;
  let lastX: number | undefined;

  function showBars({ target }: Event): void {
    areBarsHidden.value = false;
    clearTimeout(hideTimer);
    if (target instanceof Node && isInBars(target)) return;
    hideTimer = setTimeout(hideBars, SHOWN_MS);
  }
  function hideBars(): void {
    clearTimeout(hideTimer);
    areBarsHidden.value = true;
  }
  /** Some systems send `pointermove` for a pointer that rests. */
  function onPointerMove(event: PointerEvent): void {
    if (event.clientX === lastX) return;
    lastX = event.clientX;
    showBars(event);
  }
  onMounted(() => {
    addEventListener('pointermove', onPointerMove);
    // A finger that taps doesn't move.
    addEventListener('pointerdown', showBars);
  });
  onBeforeUnmount(() => {
    clearTimeout(hideTimer);
    removeEventListener('pointermove', onPointerMove);
    removeEventListener('pointerdown', showBars);
  });
  return { areBarsHidden, showBars, hideBars };
}
