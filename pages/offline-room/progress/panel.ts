import { onBeforeUnmount, ref } from 'vue';

const SHOWN_MS = 3000;
const LEAVE_DELAY_MS = 2000;

/** The panel with the controls: it comes when the student seems to look for it, and goes by itself. */
export function usePanel() {
  const isShown = ref(true);
  /** Set while the student drags, seeks by key or looks at a list: the panel stays then. */
  let isHeld = false;
  let hideTimer: ReturnType<typeof setTimeout> | undefined;
  onBeforeUnmount(() => clearTimeout(hideTimer));

  function hideAfter(delayMs: number): void {
    clearTimeout(hideTimer);
    if (isHeld) return;
    hideTimer = setTimeout(() => {
      isShown.value = false;
    }, delayMs);
  }
  function show(): void {
    isShown.value = true;
    clearTimeout(hideTimer);
  }
  function showForAWhile(): void {
    isShown.value = true;
    hideAfter(SHOWN_MS);
  }
  return {
    isShown,
    show,
    showForAWhile,
    hide: () => hideAfter(0),
    onPointerLeave: () => hideAfter(LEAVE_DELAY_MS),
    hold(): void {
      isHeld = true;
      show();
    },
    release(): void {
      isHeld = false;
      hideAfter(SHOWN_MS);
    },
  };
}
export type Panel = ReturnType<typeof usePanel>;
