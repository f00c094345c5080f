const DURATION_MS = 400;

const toInteger = (value: unknown, fallback: number) => {
  const number = Number.parseInt(String(value), 10);
  return Number.isNaN(number) ? fallback : number;
};

/**
 * Scrolls `scroller`, or the page. A negative target is its end. `_onDone` is never called; older callers pass a function
 * in its place.
 */
export function smoothScroll(
  target: unknown,
  duration?: unknown,
  _onDone?: unknown,
  scroller?: Element | string | null,
  direction?: 'hor' | 'ver',
): void {
  const container = typeof scroller === 'string' ? document.querySelector(scroller) : scroller;
  const element = container ?? document.scrollingElement ?? document.documentElement;
  const isHorizontal = direction === 'hor';
  const property = isHorizontal ? 'scrollLeft' : 'scrollTop';
  const lastPosition = isHorizontal
    ? element.scrollWidth - element.clientWidth
    : element.scrollHeight - element.clientHeight;
  const position = toInteger(target, 0);
  const start = element[property];
  const distance = (position < 0 ? lastPosition : position) - start;
  // Borrows the browser's easing curve: an effect without an element only computes its progress.
  const timing = {
    duration: Math.abs(toInteger(duration, DURATION_MS)),
    easing: 'ease',
    fill: 'forwards',
  } as const;
  const effect = new KeyframeEffect(null, null, timing);
  const animation = new Animation(effect);
  animation.play();
  const scrollOn = () => {
    element[property] = start + distance * (effect.getComputedTiming().progress ?? 0);
    if (animation.playState !== 'finished') requestAnimationFrame(scrollOn);
  };
  scrollOn();
}
