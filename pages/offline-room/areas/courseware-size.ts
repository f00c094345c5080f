/** How large the courseware is inside its box, in pixels of the room's design. */
export interface Size {
  width: number;
  height: number;
}
type Mode = 'default' | 'fullScreen';

/** A box's edge above and below. Pixels. */
const BORDER = 1;

export function wideSize(boxHeight: number, scale: number): Size {
  const height = Math.trunc((boxHeight - 2 * BORDER) / scale);
  return { width: Math.trunc((16 * height) / 9), height };
}

export function narrowSize(boxHeight: number, scale: number): Size {
  const height = Math.trunc(boxHeight / scale);
  return { width: Math.trunc((4 * height) / 3), height };
}

/** Sizes that are measured once: the room keeps the one with which it was opened. */
export class KnownSizes {
  private readonly sizes: Partial<Record<Mode, Size>> = {};
  private scale = 0;

  constructor(private readonly sizeOf: typeof wideSize) {}

  find(mode: Mode, box: Element): Size | undefined {
    this.scale ||= Number(document.getElementById('room-scale')?.dataset.scale) || 0;
    if (!this.scale) return undefined;
    this.sizes[mode] ??= this.sizeOf(box.getBoundingClientRect().height, this.scale);
    return this.sizes[mode];
  }
}
