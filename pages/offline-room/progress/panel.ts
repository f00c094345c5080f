import { onBeforeUnmount, ref } from 'vue';

const SHOWN_MS = 3000;
const AFTER_LEAVING_MS = 2000;

/** The panel with the controls: it comes when the student seems to look for it, and goes by itself. */
export function usePanel() {
  const isShown = ref(true);
  /** Set while the student drags, seeks by key or looks at a list: the panel stays then. */
  let isHeld = false;
  let hiding: ReturnType<typeof setTimeout> | undefined;
  onBeforeUnmount(() => clearTimeout(hiding));

  function hideAfter(wait: number): void {
    clearTimeout(hiding);
    if (isHeld) return;
    hiding = setTimeout(() => {
      isShown.value = false;
    }, wait);
  }
  function show(): void {
    isShown.value = true;
    clearTimeout(hiding);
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
    onLeave: () => hideAfter(AFTER_LEAVING_MS),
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
