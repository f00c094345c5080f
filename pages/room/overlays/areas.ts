/** Where overlays lie in the classroom's window. */
import type { RoomHost } from '../kernel/host';

export interface Bounding {
  x: number;
  y: number;
  width: number;
  height: number;
}

export const NOWHERE: Bounding = { x: 0, y: 0, width: 0, height: 0 };
const COURSEWARE_ID = 'courseware-block';

/** Measured once, until the window changes its size. */
export class OverlayAreas {
  private whole: Bounding | undefined;
  private readonly coursewareAreas = new Map<boolean, Bounding>();

  constructor(private readonly host: Pick<RoomHost, 'invokeMethod'>) {
    addEventListener('resize', () => {
      this.whole = undefined;
      this.coursewareAreas.clear();
    });
  }

  /** As the client measures it. */
  async wholeWindow(): Promise<Bounding> {
    if (this.whole) return this.whole;
    const [width = window.innerWidth, height = window.innerHeight] = await this.contentSize();
    this.whole = { x: 0, y: 0, width, height };
    return this.whole;
  }

  /** The place of the courseware in the page; full screen has one of its own. */
  courseware(): Bounding {
    const element = document.getElementById(COURSEWARE_ID);
    if (!element) return NOWHERE;
    const isFullScreen = document.documentElement.classList.contains('fullscreen');
    const known = this.coursewareAreas.get(isFullScreen);
    if (known) return known;
    const { left, top, width, height } = element.getBoundingClientRect();
    const measured = {
      x: Math.round(left + window.scrollX),
      y: Math.round(top + window.scrollY),
      width: Math.round(width),
      height: Math.round(height),
    };
    // The courseware has no size until the page has laid it out.
    if (measured.width > 0) this.coursewareAreas.set(isFullScreen, measured);
    return measured;
  }

  private async contentSize(): Promise<number[]> {
    try {
      const { data } = (await this.host.invokeMethod.getContentSize()) as { data?: number[] };
      return data ?? [];
    } catch (error) {
      console.error('[common-ui-hub] getContentSize', error);
      return [];
    }
  }
}

/** A strip at the lower left of the courseware. */
export function aiTipsBounding(course: Bounding): Bounding {
  const width = course.width * 0.5;
  const height = course.height * 0.21;
  return {
    x: Math.round(course.x) + 10,
    y: Math.round(course.height - height + course.y) - 20,
    width: Math.round(width),
    height: Math.round(height),
  };
}

/** `place`, or the same area to the right of `cover` if the two overlap. */
export function besideOf(cover: Bounding, place: Bounding): Bounding {
  const right = cover.x + cover.width;
  const isCovered =
    place.x < right &&
    cover.x < place.x + place.width &&
    place.y < cover.y + cover.height &&
    cover.y < place.y + place.height;
  return isCovered ? { ...place, x: right } : place;
}

/** A panel at the left edge. */
export const energyBounding = (whole: Bounding): Bounding => ({
  x: 0,
  y: Math.round(whole.height * 0.24),
  width: 230,
  height: 300,
});
