import { onBeforeUnmount, ref } from 'vue';

const SHOWN = 3000;
const AFTER_LEAVING = 2000;

/** The panel with the controls: it comes when the student seems to look for it, and goes by itself. */
export function usePanel() {
  const isShown = ref(true);
  /** While he drags, seeks by key or looks at a list, the panel stays. */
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
    hideAfter(SHOWN);
  }
  return {
    isShown,
    show,
    showForAWhile,
    hide: () => hideAfter(0),
    onLeave: () => hideAfter(AFTER_LEAVING),
    hold(): void {
      isHeld = true;
      show();
    },
    release(): void {
      isHeld = false;
      hideAfter(SHOWN);
    },
  };
}
export type Panel = ReturnType<typeof usePanel>;
