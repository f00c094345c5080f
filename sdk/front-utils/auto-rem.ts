export interface RemOptions {
  screenMode?: string;
  iphoneXAdaptation?: boolean;
  useHeightAsBasic?: boolean;
  baseScreenWidth?: number;
}

/** The root font size in pixels, with which 1rem is 100 pixels of the page's design. */
export function calculateRootSize(width: number, height: number, options: RemOptions = {}): number {
  const { screenMode = 'portrait', iphoneXAdaptation, useHeightAsBasic } = options;
  const { baseScreenWidth: baseWidth = screenMode === 'portrait' ? 720 : 1280 } = options;
  if (width === 0) return 100;
  if (useHeightAsBasic) return (height / baseWidth) * 100;
  const isLong = iphoneXAdaptation && 1.9 * height < width;
  return (width / (isLong ? 1.14 : 1) / baseWidth) * 100;
}

/** Lets the page grow and shrink with its window. */
export function autoRem(options: RemOptions = {}): void {
  const root = document.documentElement;
  const updateRootSize = () => {
    const size = calculateRootSize(root.clientWidth, root.clientHeight, options);
    root.style.fontSize = `${size}px`;
    const width = measureRem();
    // The browser may enforce a minimum font size, or the student has set a larger one: 1rem is then wider than
    // intended.
    if (width && width !== size) root.style.fontSize = `${size ** 2 / width}px`;
  };
  updateRootSize();
  addEventListener('resize', updateRootSize);
  root.dataset.dpr = String(Math.max(1, Math.min(3, Math.floor(devicePixelRatio || 1))));
}

function measureRem(): number {
  const probe = document.createElement('div');
  Object.assign(probe.style, { width: '1rem', visibility: 'hidden', position: 'absolute' });
  // A script in the page's head runs before there is a body.
  (document.body ?? document.documentElement).append(probe);
  const width = Number.parseFloat(getComputedStyle(probe).width);
  probe.remove();
  return width;
}
