/** Cuts holes into the page's background, through which windows below the page are seen. */

export interface Rectangle {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** A hole is a little smaller than its window: no edge shines through. Pixels. */
const diffWidth = 1;
const diffHeight = 2;

type Point = readonly [x: string, y: string];

const edgesOf = ({ x, y, w, h }: Rectangle) => ({
  left: `${x + diffWidth}px`,
  top: `${y + diffHeight}px`,
  right: `${x + w - diffWidth}px`,
  bottom: `${y + h - diffHeight}px`,
});

/**
 * A polygon of the whole page without the hole: down the left edge, from the lower edge into the hole and round it,
 * then along the other edges.
 */
function frameLeft(hole: Rectangle): Point[] {
  const { left, top, right, bottom } = edgesOf(hole);
  return [
    ['0', '0'],
    ['0', '100%'],
    [left, '100%'],
    [left, top],
    [right, top],
    [right, bottom],
    [left, bottom],
    [left, '100%'],
    ['100%', '100%'],
    ['100%', '0'],
  ];
}

/** The second hole is entered from the right edge: it lies beside the first. */
function frameLeftAndRight(firstHole: Rectangle, secondHole: Rectangle): Point[] {
  const { left, top, right, bottom } = edgesOf(secondHole);
  return [
    ...frameLeft(firstHole).slice(0, -1),
    ['100%', bottom],
    [left, bottom],
    [left, top],
    [right, top],
    [right, bottom],
    ['100%', bottom],
    ['100%', '0'],
  ];
}

/** As the style property "clip-path" takes it. */
export function createClipPath(firstHole: Rectangle, secondHole?: Rectangle): string {
  const points = secondHole ? frameLeftAndRight(firstHole, secondHole) : frameLeft(firstHole);
  return `polygon(${points.map(point => point.join(' ')).join(',')})`;
}
