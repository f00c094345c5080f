/**
 * The room is measured once. Its window is brought to its full size while the page loads, which changes nothing for the
 * student: he is told when the window he has seen becomes another one, and once only.
 */
export function watchWindowSize(tell: () => void): void {
  let known = size();
  let isTold = false;
  addEventListener('resize', () => {
    const now = size();
    console.log('[room]: 监听到 resize', known, now);
    if (now === known || isTold) return;
    known = now;
    isTold = true;
    tell();
  });
}

const size = () => `${innerWidth}x${innerHeight}`;
