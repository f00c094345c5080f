import { onMounted, onUnmounted } from 'vue';

const EQUALS_KEY = 187;

/** Ctrl+Shift+Alt with "=" frees the lesson, whatever lies over it. */
export function onResetKey(reset: () => void): void {
  const onKeyDown = ({ ctrlKey, shiftKey, altKey, keyCode }: KeyboardEvent) => {
    if (ctrlKey && shiftKey && altKey && keyCode === EQUALS_KEY) reset();
  };
  onMounted(() => addEventListener('keydown', onKeyDown));
  onUnmounted(() => removeEventListener('keydown', onKeyDown));
}
