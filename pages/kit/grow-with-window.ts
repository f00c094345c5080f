/** Letters and buttons are made for windows of this height in pixels, and grow with larger ones. */
const DESIGN_HEIGHT = 900;

export function growWithWindow(): void {
  const grow = () =>
    document.documentElement.style.setProperty('--zoom', String(Math.max(1, innerHeight / DESIGN_HEIGHT)));
  grow();
  addEventListener('resize', grow);
}
