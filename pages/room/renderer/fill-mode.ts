/** How a picture fills its canvas. */
export const FillMode = { NONE: 'none', STRETCH: 'stretch', FIT: 'fit', CLIP: 'clip' } as const;
export type FillMode = (typeof FillMode)[keyof typeof FillMode];

export interface Size {
  width: number;
  height: number;
}

export interface Rectangle extends Size {
  left: number;
  bottom: number;
}

/** Where the content `width` x `height` lies in a canvas of this size. */
export function placeContent(
  mode: FillMode,
  left: number,
  bottom: number,
  content: Size,
  canvas: Size,
): Rectangle {
  if (mode === 'none') return { left, bottom, ...content };
  if (mode === 'stretch') return { left, bottom, ...canvas };
  const size = (mode === 'fit' ? fitSize : clipSize)(content, canvas);
  return { left: (canvas.width - size.width) / 2, bottom: (canvas.height - size.height) / 2, ...size };
}

function fitSize({ width, height }: Size, canvas: Size): Size {
  const [widthRatio, heightRatio] = [width / canvas.width, height / canvas.height];
  return widthRatio > heightRatio
    ? { width: canvas.width, height: height / widthRatio }
    : { width: width / heightRatio, height: canvas.height };
}

/** Small content grows by less than would fill the canvas: pages know it this way. */
function clipSize({ width, height }: Size, canvas: Size): Size {
  const [widthRatio, heightRatio] = [width / canvas.width, height / canvas.height];
  const smallerRatio = Math.min(widthRatio, heightRatio);
  const factor = smallerRatio > 1 ? 1 / smallerRatio : 2 - smallerRatio;
  return widthRatio > heightRatio
    ? { width: width * factor, height: canvas.height }
    : { width: canvas.width, height: height * factor };
}
