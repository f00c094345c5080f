import type { PageNews } from './port-script';

/**
 * Reports how the student drags the window by a page's drag regions: the engine knows these only in a window's own page.
 * Runs in the page: uses nothing from this module but types.
 */
export function reportDragging(report: (news: PageNews) => void): void {
  // Taken before the page can replace it.
  const { removeEventListener } = window;
  // Only the user drags the window: events that a page has made itself don't count.
  const isInDragRegion = (event: Event): boolean => {
    if (!event.isTrusted) return false;
    for (const node of event.composedPath()) {
      const region = node instanceof Element ? getComputedStyle(node).getPropertyValue('app-region') : '';
      if (region === 'drag' || region === 'no-drag') return region === 'drag';
    }
    return false;
  };
  let isDragging = false;
  /** Scrolling would cancel the pointer events of the finger that drags the window. */
  const preventScrolling = (event: Event) => event.preventDefault();
  const preventClick = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const reportPhase = (event: MouseEvent, phase: 'start' | 'move' | 'end' | 'double-click') => {
    // For touches, the engine's `screenX` is relative to the window, not to the screen.
    const isFinger = (event as PointerEvent).pointerType === 'touch';
    const x = isFinger ? screenX + event.clientX : event.screenX;
    const y = isFinger ? screenY + event.clientY : event.screenY;
    report({ is: 'drag', phase, x, y });
  };
  addEventListener(
    'pointerdown',
    event => {
      if (!event.isPrimary || event.button !== 0 || !isInDragRegion(event)) return;
      isDragging = true;
      addEventListener('touchmove', preventScrolling, { capture: true, passive: false });
      (event.target as Element).setPointerCapture(event.pointerId);
      reportPhase(event, 'start');
    },
    true,
  );
  const onMove = (event: PointerEvent) => isDragging && event.isPrimary && reportPhase(event, 'move');
  addEventListener('pointermove', onMove, true);
  const onEnd = (event: PointerEvent) => {
    if (!event.isPrimary) return;
    if (isDragging) reportPhase(event, 'end');
    isDragging = false;
    removeEventListener('touchmove', preventScrolling, true);
    // The click of this drag comes before that.
    setTimeout(() => removeEventListener('click', preventClick, true));
  };
  addEventListener('pointerup', onEnd, true);
  addEventListener('pointercancel', onEnd, true);
  // A picture, a link or selected text would follow the mouse instead of the window. The link isn't opened either.
  const onDragStart = (event: Event) => {
    if (!isDragging) return;
    event.preventDefault();
    addEventListener('click', preventClick, true);
  };
  addEventListener('dragstart', onDragStart, true);
  addEventListener('dblclick', event => isInDragRegion(event) && reportPhase(event, 'double-click'), true);
}
