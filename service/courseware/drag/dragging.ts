import { type CSSProperties, reactive, ref } from 'vue';

/** A pointer that moves less than this counts as a tap. Pixels. */
const TAP = 6;

interface Listener {
  tapped(thing: number): void;
  /** `place` is the `data-place` under the pointer. */
  dropped(thing: number, place: number): void;
}

/** Things that follow the pointer from the moment they are grabbed until it lets go. */
export function useDragging({ tapped, dropped }: Listener) {
  const held = reactive({ thing: -1, x: 0, y: 0 });
  const over = ref<number>();

  function grab(thing: number, start: PointerEvent) {
    const handle = start.currentTarget as HTMLElement;
    handle.setPointerCapture(start.pointerId);
    Object.assign(held, { thing, x: 0, y: 0 });
    handle.onpointermove = event => {
      held.x = event.clientX - start.clientX;
      held.y = event.clientY - start.clientY;
      over.value = placeUnder(event);
    };
    const letGo = (event: PointerEvent) => {
      handle.onpointermove = handle.onpointerup = handle.onpointercancel = null;
      const hasMoved = Math.hypot(held.x, held.y) >= TAP;
      const place = over.value;
      held.thing = -1;
      over.value = undefined;
      if (event.type !== 'pointerup') return;
      if (!hasMoved) tapped(thing);
      else if (place !== undefined) dropped(thing, place);
    };
    handle.onpointerup = letGo;
    handle.onpointercancel = letGo;
  }

  const styleOf = (thing: number): CSSProperties | undefined =>
    held.thing === thing
      ? { transform: `translate(${held.x}px, ${held.y}px) rotate(3deg)`, zIndex: 1, transition: 'none' }
      : undefined;

  return { grab, styleOf, over };
}

function placeUnder({ clientX, clientY }: PointerEvent): number | undefined {
  const places = document
    .elementsFromPoint(clientX, clientY)
    .map(element => (element as HTMLElement).dataset.place)
    .filter(place => place !== undefined);
  return places.length > 0 ? Number(places[0]) : undefined;
}
