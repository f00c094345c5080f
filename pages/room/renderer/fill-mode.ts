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
  const size = (mode === 'fit' ? fitted : clipped)(content, canvas);
  return { left: (canvas.width - size.width) / 2, bottom: (canvas.height - size.height) / 2, ...size };
}

function fitted({ width, height }: Size, canvas: Size): Size {
  const [across, down] = [width / canvas.width, height / canvas.height];
  return across > down
    ? { width: canvas.width, height: height / across }
    : { width: width / down, height: canvas.height };
}

/** Small content grows by less than would fill the canvas: pages know it this way. */
function clipped({ width, height }: Size, canvas: Size): Size {
  const [across, down] = [width / canvas.width, height / canvas.height];
  const least = Math.min(across, down);
  const factor = least > 1 ? 1 / least : 2 - least;
  return across > down
    ? { width: width * factor, height: canvas.height }
    : { width: canvas.width, height: height * factor };
}
