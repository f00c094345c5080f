import { onBeforeUnmount, ref } from 'vue';

interface Track {
  /** Pixels from the track's beginning at which the knob is. */
  start: number;
  length: number;
  isUpright?: boolean;
  move(offset: number): void;
  end(): void;
}

/** A knob that follows the pointer over the whole page. Beyond an end of its track it stays where it was. */
export function useDragging() {
  const isDragging = ref(false);
  let listening: AbortController | undefined;
  onBeforeUnmount(() => listening?.abort());

  function drag({ clientX, clientY }: PointerEvent, { start, length, isUpright, move, end }: Track): void {
    listening?.abort();
    listening = new AbortController();
    const { signal } = listening;
    isDragging.value = true;
    const follow = (event: { clientX: number; clientY: number }) => {
      const offset = start + (isUpright ? clientY - event.clientY : event.clientX - clientX);
      if (offset >= 0 && offset <= length) move(offset);
    };
    const finish = () => {
      listening?.abort();
      isDragging.value = false;
      end();
    };
    follow({ clientX, clientY });
    addEventListener('pointermove', follow, { signal });
    addEventListener('pointerup', finish, { signal });
    addEventListener('pointercancel', finish, { signal });
  }
  return { isDragging, drag };
}
