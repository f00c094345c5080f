/** How large the courseware is inside its box, in pixels of the room's design. */
export interface Size {
  width: number;
  height: number;
}
type Mode = 'default' | 'fullScreen';

/** A box's edge above and below. Pixels. */
const BORDER = 1;

export function calculateWideSize(boxHeight: number, scale: number): Size {
  const height = Math.trunc((boxHeight - 2 * BORDER) / scale);
  return { width: Math.trunc((16 * height) / 9), height };
}

export function calculateNarrowSize(boxHeight: number, scale: number): Size {
  const height = Math.trunc(boxHeight / scale);
  return { width: Math.trunc((4 * height) / 3), height };
}

/** Sizes that are measured once: when its window changes, the room is scaled as a whole. */
export class SizeCache {
  private readonly sizes: Partial<Record<Mode, Size>> = {};

  constructor(private readonly sizeOf: typeof calculateWideSize) {}

  getSize(mode: Mode, box: Element): Size | undefined {
    const scale = Number(document.getElementById('room-scale')?.dataset.scale);
    if (!scale) return undefined;
    this.sizes[mode] ??= this.sizeOf(box.getBoundingClientRect().height, scale);
    return this.sizes[mode];
  }
}
