import { scriptOf } from '../tools/script-of';

/**
 * Runs in every frame. Lets a page hear of a pressed mouse beyond its frame, as in a window of its own: a child drags a
 * piece too far and lets go there. The browser does so by itself, unless the page has prevented the press's own effects,
 * as games do.
 */
export const PRESSED_MOUSE_SCRIPT = scriptOf(followMouse);

function followMouse(): void {
  const followPress = ({ isTrusted, pointerType, pointerId }: PointerEvent) => {
    // A game that has locked the mouse hears everything anyway, and no element can capture it then.
    if (!isTrusted || pointerType !== 'mouse' || document.pointerLockElement) return;
    // The frame keeps a mouse that an element has captured, even if the element is removed. Then each event has its own
    // target again.
    const element = document.createElement('i');
    document.documentElement.append(element);
    element.setPointerCapture(pointerId);
    element.remove();
  };
  addEventListener('pointerdown', followPress, true);
}
