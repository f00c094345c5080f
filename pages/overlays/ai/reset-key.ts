import { onMounted, onUnmounted } from 'vue';

const EQUALS_KEY = 187;

/** Ctrl+Shift+Alt with "=" frees the lesson, whatever lies over it. */
export function onResetKey(reset: () => void): void {
  const listen = ({ ctrlKey, shiftKey, altKey, keyCode }: KeyboardEvent) => {
    if (ctrlKey && shiftKey && altKey && keyCode === EQUALS_KEY) reset();
  };
  onMounted(() => addEventListener('keydown', listen));
  onUnmounted(() => removeEventListener('keydown', listen));
}
