const DURATION_MS = 400;

const whole = (value: unknown, otherwise: number) => {
  const number = Number.parseInt(String(value), 10);
  return Number.isNaN(number) ? otherwise : number;
};

/**
 * Scrolls `host`, or the page. A negative target is its end. `_whenDone` is never called; older callers pass a function
 * in its place.
 */
export function smoothScroll(
  target: unknown,
  duration?: unknown,
  _whenDone?: unknown,
  host?: Element | string | null,
  direction?: 'hor' | 'ver',
): void {
  const found = typeof host === 'string' ? document.querySelector(host) : host;
  const element = found ?? document.scrollingElement ?? document.documentElement;
  const isAcross = direction === 'hor';
  const offset = isAcross ? 'scrollLeft' : 'scrollTop';
  const end = isAcross
    ? element.scrollWidth - element.clientWidth
    : element.scrollHeight - element.clientHeight;
  const place = whole(target, 0);
  const start = element[offset];
  const distance = (place < 0 ? end : place) - start;
  // Borrows the browser's easing curve: an effect without an element only computes its progress.
  const timing = {
    duration: Math.abs(whole(duration, DURATION_MS)),
    easing: 'ease',
    fill: 'forwards',
  } as const;
  const effect = new KeyframeEffect(null, null, timing);
  const running = new Animation(effect);
  running.play();
  const draw = () => {
    element[offset] = start + distance * (effect.getComputedTiming().progress ?? 0);
    if (running.playState !== 'finished') requestAnimationFrame(draw);
  };
  draw();
}
