/**
 * Opens holes in the page through which the pictures are seen that the client draws below it: in the room and in full
 * screen.
 */
import { createClipPath, type Rectangle } from './clippy';

/** The pictures, and the plain ground below the whole page. */
export type D3DLayerType = 'lecture' | 'teacher' | 'ground';

export interface Position extends Rectangle {
  type: D3DLayerType;
}

export interface RenderInfo {
  id: string;
  element: Element;
  /** `clipSize` is relative to the page's background, `size` to the page. */
  clipSize: Rectangle;
  size: Rectangle;
}

interface ElementIds {
  main: string;
  lecture: string;
  teacher?: string;
  hasTeacher: boolean;
}

const log = (...values: unknown[]) => console.log('[Clippy]', ...values);

export class ClipHoles {
  private main: HTMLElement | undefined;
  private lectureId = '';
  private teacherId: string | undefined;
  private isFullScreen = false;
  private readonly sizeCache = new Map<string, { clip: string; positions: Position[] }>();

  constructor(private readonly isDrawnByClient: boolean) {}

  /** Only measures: the holes are opened when there is a picture to see. */
  init({ main, lecture, hasTeacher, teacher }: ElementIds) {
    if (!this.isDrawnByClient) return undefined;
    log('初始化 init');
    const background = document.getElementById(main);
    if (!background) throw new Error(`Main element with id ${main} not found`);
    this.main = background;
    this.lectureId = lecture;
    this.teacherId = hasTeacher ? teacher : undefined;
    log(`画布 ${hasTeacher ? '有' : '无'} 老师区`);
    return {
      lecture: this.measure(lecture),
      teacher: this.teacherId ? this.measure(this.teacherId) : undefined,
    };
  }

  change({ isFullScreen }: { isFullScreen: boolean }): Position[] | undefined {
    this.isFullScreen = isFullScreen;
    return this.open();
  }

  /** Opens the holes, and returns where the pictures are. In full screen the teacher's stays covered. */
  open(): Position[] | undefined {
    const { main } = this;
    if (!this.isDrawnByClient || !main) return undefined;
    const key = [this.lectureId, devicePixelRatio, this.isFullScreen ? 'full' : 'default'].join('_');
    const cachedHoles = this.sizeCache.get(key);
    log(cachedHoles ? '使用缓存' : this.isFullScreen ? '全屏' : '默认尺寸');
    const { clip, positions } = cachedHoles ?? this.measureHoles();
    this.sizeCache.set(key, { clip, positions });
    main.style.clipPath = clip;
    return positions;
  }

  private measureHoles() {
    const lecture = this.measure(this.lectureId);
    const teacher = this.teacherId && !this.isFullScreen ? this.measure(this.teacherId) : undefined;
    const positions: Position[] = [{ ...lecture.size, type: 'lecture' }];
    if (teacher) positions.push({ ...teacher.size, type: 'teacher' });
    return { clip: createClipPath(lecture.clipSize, teacher?.clipSize), positions };
  }

  private measure(id: string): RenderInfo {
    const element = document.getElementById(id)!;
    const { x, y, width: w, height: h } = element.getBoundingClientRect();
    const top = this.main?.getBoundingClientRect().top ?? 0;
    return { id, element, clipSize: { x, y: y - top, w, h }, size: { x, y, w, h } };
  }
}
