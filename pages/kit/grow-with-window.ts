/** Letters and buttons are made for windows of this height, and grow with larger ones. Pixels. */
const DESIGNED_FOR = 900;

export function growWithWindow(): void {
  const grow = () =>
    document.documentElement.style.setProperty('--zoom', String(Math.max(1, innerHeight / DESIGNED_FOR)));
  grow();
  addEventListener('resize', grow);
}
