/** Where overlays lie in the classroom's window. */
import type { RoomHost } from '../kernel/host';

export interface Bounding {
  x: number;
  y: number;
  width: number;
  height: number;
}

export const EMPTY_AREA: Bounding = { x: 0, y: 0, width: 0, height: 0 };
const COURSEWARE_ELEMENT_ID = 'courseware-block';

/** Measured once, until the window changes its size. */
export class OverlayAreas {
  private cachedWindowArea: Bounding | undefined;
  private readonly coursewareAreas = new Map<boolean, Bounding>();

  constructor(private readonly host: Pick<RoomHost, 'invokeMethod'>) {
    addEventListener('resize', () => {
      this.cachedWindowArea = undefined;
      this.coursewareAreas.clear();
    });
  }

  /** As the client measures it. */
  async getWindowArea(): Promise<Bounding> {
    if (this.cachedWindowArea) return this.cachedWindowArea;
    const [width = window.innerWidth, height = window.innerHeight] = await this.readContentSize();
    this.cachedWindowArea = { x: 0, y: 0, width, height };
    return this.cachedWindowArea;
  }

  /** The place of the courseware in the page; full screen has one of its own. */
  getCoursewareArea(): Bounding {
    const element = document.getElementById(COURSEWARE_ELEMENT_ID);
    if (!element) return EMPTY_AREA;
    const isFullScreen = document.documentElement.classList.contains('fullscreen');
    const cachedArea = this.coursewareAreas.get(isFullScreen);
    if (cachedArea) return cachedArea;
    const { left, top, width, height } = element.getBoundingClientRect();
    const area = {
      x: Math.round(left + window.scrollX),
      y: Math.round(top + window.scrollY),
      width: Math.round(width),
      height: Math.round(height),
    };
    // The courseware has no size until the page has laid it out.
    if (area.width > 0) this.coursewareAreas.set(isFullScreen, area);
    return area;
  }

  private async readContentSize(): Promise<number[]> {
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
export function avoidOverlap(cover: Bounding, place: Bounding): Bounding {
  const right = cover.x + cover.width;
  const isCovered =
    place.x < right &&
    cover.x < place.x + place.width &&
    place.y < cover.y + cover.height &&
    cover.y < place.y + place.height;
  return isCovered ? { ...place, x: right } : place;
}

/** A panel at the left edge. */
export const energyBounding = (windowArea: Bounding): Bounding => ({
  x: 0,
  y: Math.round(windowArea.height * 0.24),
  width: 230,
  height: 300,
});
