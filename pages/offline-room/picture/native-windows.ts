/** Windows of the client below the page, into which it draws the film: one for each picture, and a plain ground. */
import type { OfflineRoomHost } from '../host';
import { parseColor } from '../page/colour';
import type { ClipHoles, D3DLayerType, Position } from './clip-holes';
import type { Rectangle } from './clippy';

export type { Position };

/** One picture: its window, and the part of the film that it shows. */
export interface D3DRenderConfig {
  /** 0 when there is no window. */
  handle: number;
  type: D3DLayerType;
  crop_x: number | undefined;
  crop_y: number | undefined;
  crop_w: number | undefined;
  crop_h: number | undefined;
}

interface Pictures {
  lecture: readonly number[];
  teacher: readonly number[];
  hasTeacher: boolean;
}

interface Dependencies {
  methods: OfflineRoomHost['invokeMethod'];
  isDrawnByClient: boolean;
  holes: ClipHoles;
  /** Behind the courseware, and behind the room. */
  colours: { course?: string; room?: string };
}

/** By then the page's layout has settled, and can be measured. */
const LAYOUT_DELAY_MS = 1000;

export class NativeWindows {
  constructor(private readonly dependencies: Dependencies) {}

  /**
   * Opens the windows, and returns how to draw into them. Empty if the page draws the film itself, or has no place for
   * it.
   */
  async getD3DPosition({ lecture, teacher, hasTeacher }: Pictures): Promise<D3DRenderConfig[]> {
    const { holes, isDrawnByClient, colours } = this.dependencies;
    if (!isDrawnByClient) return [];
    await new Promise(resolve => setTimeout(resolve, LAYOUT_DELAY_MS));
    try {
      const ids = { main: 'globalBg', lecture: 'lbp-player', hasTeacher, teacher: 'teacher-player' };
      const areas = holes.init(ids)!;
      log('getD3DPosition 位置', areas);
      log('getD3DPosition 视频裁切参数', lecture, teacher);
      const configs = [await this.createRenderConfig(areas.lecture.size, lecture, 'lecture')];
      if (areas.teacher) {
        configs.push(await this.createRenderConfig(areas.teacher.size, teacher, 'teacher'));
      }
      log('getD3DPosition d3d_config', configs);
      await this.getChildID({ x: 0, y: 0, w: innerWidth, h: innerHeight }, 'ground', colours.room);
      return configs;
    } catch (error) {
      log('getD3DPosition:', error);
      return [];
    }
  }

  private async createRenderConfig(
    position: Rectangle,
    [crop_x, crop_y, crop_w, crop_h]: readonly number[],
    type: D3DLayerType,
  ): Promise<D3DRenderConfig> {
    const handle = await this.getChildID(position, type, this.dependencies.colours.course);
    return { handle, type, crop_x, crop_y, crop_w, crop_h };
  }

  private async getChildID({ x, y, w, h }: Rectangle, type: D3DLayerType, colour?: string): Promise<number> {
    const mainHandle = await this.getMainID();
    if (!mainHandle || !this.hasMethod('createD3DChildWindow')) return 0;
    const { r, g, b } = parseColor(colour);
    const config = {
      ...{ render_x: x, render_y: y, render_w: w, render_h: h },
      ...{ backcolor_r: r, backcolor_g: g, backcolor_b: b },
      ...{ handle: mainHandle, type, dpi: devicePixelRatio },
    };
    log('getChildID 入参', config);
    try {
      const { data, errMsg } = await this.dependencies.methods.createD3DChildWindow!(config);
      log('getChildID 出参', data, errMsg);
      return Number(data) || 0;
    } catch (error) {
      log('getChildID:', error);
      return 0;
    }
  }

  /** The window in which this page is. */
  private async getMainID(): Promise<number> {
    if (!this.hasMethod('getNativeWindowHandleID')) return 0;
    try {
      const { data } = await this.dependencies.methods.getNativeWindowHandleID!();
      return Number(data) || 0;
    } catch (error) {
      log('getMainID:', error);
      return 0;
    }
  }

  private hasMethod(name: 'createD3DChildWindow' | 'getNativeWindowHandleID'): boolean {
    const exists = typeof this.dependencies.methods[name] === 'function';
    if (!exists) log(`方法 ${name} 不存在`);
    return exists;
  }
}

const log = (...values: unknown[]) => console.log('[D3D]', ...values);
