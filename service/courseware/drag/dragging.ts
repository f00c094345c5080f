import { type CSSProperties, reactive, ref } from 'vue';

/** A pointer that moves less than this counts as a tap. */
const TAP_PIXELS = 6;

interface DragCallbacks {
  onTap(itemIndex: number): void;
  /** `placeIndex` is the `data-place` under the pointer. */
  onDrop(itemIndex: number, placeIndex: number): void;
}

/** Items that follow the pointer from the moment they are grabbed until it lets go. */
export function useItemDragging({ onTap, onDrop }: DragCallbacks) {
  const drag = reactive({ itemIndex: -1, x: 0, y: 0 });
  const hoveredPlaceIndex = ref<number>();

  function grab(itemIndex: number, startEvent: PointerEvent) {
    const handle = startEvent.currentTarget as HTMLElement;
    handle.setPointerCapture(startEvent.pointerId);
    Object.assign(drag, { itemIndex, x: 0, y: 0 });
    handle.onpointermove = event => {
      drag.x = event.clientX - startEvent.clientX;
      drag.y = event.clientY - startEvent.clientY;
      hoveredPlaceIndex.value = findPlaceIndex(event);
    };
    const release = (event: PointerEvent) => {
      handle.onpointermove = handle.onpointerup = handle.onpointercancel = null;
      const hasMoved = Math.hypot(drag.x, drag.y) >= TAP_PIXELS;
      const placeIndex = hoveredPlaceIndex.value;
      drag.itemIndex = -1;
      hoveredPlaceIndex.value = undefined;
      if (event.type !== 'pointerup') return;
      if (!hasMoved) onTap(itemIndex);
      else if (placeIndex !== undefined) onDrop(itemIndex, placeIndex);
    };
    handle.onpointerup = release;
    handle.onpointercancel = release;
  }

  const styleOf = (itemIndex: number): CSSProperties | undefined =>
    drag.itemIndex === itemIndex
      ? { transform: `translate(${drag.x}px, ${drag.y}px) rotate(3deg)`, zIndex: 1, transition: 'none' }
      : undefined;

  return { grab, styleOf, hoveredPlaceIndex };
}

function findPlaceIndex({ clientX, clientY }: PointerEvent): number | undefined {
  const places = document
    .elementsFromPoint(clientX, clientY)
    .map(element => (element as HTMLElement).dataset.place)
    .filter(place => place !== undefined);
  return places.length > 0 ? Number(places[0]) : undefined;
}
