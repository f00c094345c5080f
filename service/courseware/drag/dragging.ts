import { type CSSProperties, reactive, ref } from 'vue';

/** A pointer that moves less than this counts as a tap. */
const TAP_PIXELS = 6;

interface Listener {
  onTap(item: number): void;
  /** `place` is the `data-place` under the pointer. */
  onDrop(item: number, place: number): void;
}

/** Items that follow the pointer from the moment they are grabbed until it lets go. */
export function useDragging({ onTap, onDrop }: Listener) {
  const dragged = reactive({ item: -1, x: 0, y: 0 });
  const hoveredPlace = ref<number>();

  function grab(item: number, start: PointerEvent) {
    const handle = start.currentTarget as HTMLElement;
    handle.setPointerCapture(start.pointerId);
    Object.assign(dragged, { item, x: 0, y: 0 });
    handle.onpointermove = event => {
      dragged.x = event.clientX - start.clientX;
      dragged.y = event.clientY - start.clientY;
      hoveredPlace.value = placeUnder(event);
    };
    const release = (event: PointerEvent) => {
      handle.onpointermove = handle.onpointerup = handle.onpointercancel = null;
      const hasMoved = Math.hypot(dragged.x, dragged.y) >= TAP_PIXELS;
      const place = hoveredPlace.value;
      dragged.item = -1;
      hoveredPlace.value = undefined;
      if (event.type !== 'pointerup') return;
      if (!hasMoved) onTap(item);
      else if (place !== undefined) onDrop(item, place);
    };
    handle.onpointerup = release;
    handle.onpointercancel = release;
  }

  const styleOf = (item: number): CSSProperties | undefined =>
    dragged.item === item
      ? { transform: `translate(${dragged.x}px, ${dragged.y}px) rotate(3deg)`, zIndex: 1, transition: 'none' }
      : undefined;

  return { grab, styleOf, hoveredPlace };
}

function placeUnder({ clientX, clientY }: PointerEvent): number | undefined {
  const places = document
    .elementsFromPoint(clientX, clientY)
    .map(element => (element as HTMLElement).dataset.place)
    .filter(place => place !== undefined);
  return places.length > 0 ? Number(places[0]) : undefined;
}
