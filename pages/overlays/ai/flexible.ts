/** Overlays are drawn in rem: a tenth of the view's longer side, so they grow with it. */
const MIN_REM_PX = 128;
const BODY_FONT_PX = 12;

export function setupFlexible(): void {
  document.body.style.fontSize = `${BODY_FONT_PX * (devicePixelRatio || 1)}px`;
  setRemUnit();
  addEventListener('resize', setRemUnit);
  addEventListener('pageshow', ({ persisted }) => persisted && setRemUnit());
}

function setRemUnit(): void {
  const { documentElement: root } = document;
  root.style.fontSize = `${Math.max(root.clientWidth / 10, root.clientHeight / 10, MIN_REM_PX)}px`;
}
