import { onBeforeUnmount, ref } from 'vue';

interface Track {
  /** Pixels from the track's beginning at which the knob is. */
  knobOffset: number;
  length: number;
  isUpright?: boolean;
  onMove(offset: number): void;
  onEnd(): void;
}

/** A knob that follows the pointer over the whole page. Beyond an end of its track it stays where it was. */
export function useDragging() {
  const isDragging = ref(false);
  let listeners: AbortController | undefined;
  onBeforeUnmount(() => listeners?.abort());

  function drag(
    { clientX, clientY }: PointerEvent,
    { knobOffset: startOffset, length, isUpright, onMove, onEnd }: Track,
  ): void {
    listeners?.abort();
    listeners = new AbortController();
    const { signal } = listeners;
    isDragging.value = true;
    const follow = (event: { clientX: number; clientY: number }) => {
      const offset = startOffset + (isUpright ? clientY - event.clientY : event.clientX - clientX);
      if (offset >= 0 && offset <= length) onMove(offset);
    };
    const finish = () => {
      listeners?.abort();
      isDragging.value = false;
      onEnd();
    };
    follow({ clientX, clientY });
    addEventListener('pointermove', follow, { signal });
    addEventListener('pointerup', finish, { signal });
    addEventListener('pointercancel', finish, { signal });
  }
  return { isDragging, drag };
}
