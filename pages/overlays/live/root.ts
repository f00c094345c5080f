/**
 * The page behind every overlay of a live classroom. The classroom page opens it in a transparent view and hands it
 * what to show through the global function `UIInject`.
 */
import { shallowReactive, watch } from 'vue';
import { parseJson } from '../../../src/vocabulary/parse-json';
import type { RoomHost } from '../../room/kernel/host';
import { RoomLogger } from '../../room/kernel/logger';
import type { Bounding } from '../../room/overlays/areas';
import { emitStoreChange } from '../../room/store/store-sync';
import { HybridActionName } from '../../room/vocabulary/hybrid-actions';
import {
  COMMON_UI_KEY_CODE_RESET,
  COMMON_UI_RESIDENT_MULTIPLE,
  CommonUIEvent,
  CommonUIType,
  residentSingleNames,
} from '../../room/vocabulary/overlays';
import { RoomViewEvent } from '../../room/vocabulary/view-events';
import type { Params } from './overlay';
import { CommonUIQueue } from './queue';

/** One overlay on the screen. A new one of its type takes its place. */
export interface OpenOverlay {
  type: CommonUIType;
  key: number;
  componentName: string;
  data: Params;
}
/** Dialogs and toasts, each mounted by itself. */
export interface Notices {
  openDialog(params: Params): void;
  closeDialogs(componentName?: string): string | undefined;
  openToast(params: Params | string): void;
  /** How many are open; reactive. */
  readonly openCount: number;
}

/** Records of these types hold pictures, which are too large for the log. */
const TYPES_WITH_PICTURES: readonly CommonUIType[] = [
  'ScreenshotAnimation',
  'ResultFeedback',
  'EnhancedFeedback',
];
const AUTO_CLOSING_TYPES: readonly unknown[] = ['Toast', 'Preload'];
const PRELOAD_TIME_MS = 100;
/**
 * How long a view stays open while it is empty: before the first overlay, and after one. The first overlay may still be
 * on its way, so the view waits longer for it.
 */
const EMPTY_LIMITS_MS = { before: 1000, after: 100 };
/** A view that has a name waits at least this long for the first call of `UIInject`, and at most twice as long. */
const CALL_LIMIT_MS = 5000;
const PLUS_KEY = 187;
const CORNER_SIZE_PX = 5;
const CORNER_CLICK_COUNT = 12;

const log = (...values: unknown[]) => RoomLogger.info('pages', ...values);

export class OverlayRoot {
  /** Shallow, so that data stays plain: a theme's animation can't be cloned if it is a reactive proxy. */
  readonly openOverlays = shallowReactive(new Map<CommonUIType, OpenOverlay>());
  /**
   * Decides the size of a view that stays. Unlike `openOverlays`, it also has preloads, and overlays that another one
   * has replaced.
   */
  readonly commonUIQueue = new CommonUIQueue();
  currentCommonUIName = '';
  private bounding: Bounding | undefined;
  private lastKey = 0;
  private cornerClickCount = 0;
  private closeTimer: ReturnType<typeof setTimeout> | undefined;
  private hasShownOverlay = false;

  constructor(
    private readonly notices: Notices,
    private readonly host: RoomHost,
  ) {
    this.listen();
    watch(() => this.commonUIQueue.number, this.onQueue);
    watch(() => this.openOverlays.size + notices.openCount, this.closeViewWhenEmpty);
    this.closeUnlessCalled();
  }

  UIInject = (name: string, type: CommonUIType | '', params: unknown): void => {
    log('[common-ui] commonui-UIInject:', name, type);
    if (!TYPES_WITH_PICTURES.includes(type as CommonUIType))
      log('[common-ui] commonui-UIInject params', params);
    const wasShared = this.isShared;
    this.currentCommonUIName = name;
    if (this.isShared && !wasShared) this.armEmergencyReset();
    this.closeViewWhenEmpty();
    if (params === undefined || params === null) return;
    // They may come as JSON text; any other text stands for itself.
    const content = typeof params === 'string' ? parseJson<unknown>(params, params) : params;
    const data = (typeof content === 'object' && content ? content : {}) as Params;
    this.bounding = data.bounding as Bounding | undefined;
    if (data.__reset === true) {
      log('[common-ui] 初始检测，把之前已经创建元素删除(常见 刷新room, 而 common-ui bv已存在)');
      this.reset();
    }
    if (type) this.show(type, data, content);
  };

  openOverlaysOf(type: CommonUIType): OpenOverlay[] {
    const overlay = this.openOverlays.get(type);
    return overlay ? [overlay] : [];
  }

  /** Removes an overlay that has ended, unless a newer one has taken its place. */
  close(overlay: OpenOverlay): void {
    if (this.openOverlays.get(overlay.type)?.key === overlay.key) this.handlerClose(overlay.type);
  }

  /** Takes one kind off the screen, or all. */
  handlerClose = (type: CommonUIType | 'all'): void => {
    const isAffected = (kind: CommonUIType) => type === 'all' || type === kind;
    if (isAffected('Dialog')) this.notices.closeDialogs();
    if (isAffected('CameraUpload') && this.openOverlays.has('CameraUpload')) {
      emitStoreChange('setOpenMyCamera', false, this.host.invokeEmitOn);
    }
    if (type === 'all') {
      this.openOverlays.clear();
      this.commonUIQueue.clear();
    } else {
      this.openOverlays.delete(type);
      this.commonUIQueue.removeByType(type);
    }
  };

  reset(): void {
    this.handlerClose('all');
  }

  handlerError(): void {
    this.reset();
    this.host.invokeEmitOn.emit(COMMON_UI_KEY_CODE_RESET, 'ResidentMultiple');
    this.shrink();
  }

  /** Always false at present, see `multipleResidentType`. */
  private get isShared(): boolean {
    return this.currentCommonUIName === COMMON_UI_RESIDENT_MULTIPLE;
  }

  private get isResident(): boolean {
    return this.isShared || residentSingleNames.includes(this.currentCommonUIName);
  }

  private show(type: CommonUIType, data: Params, content: unknown): void {
    // An unknown kind would keep an empty view open.
    if (!Object.hasOwn(CommonUIType, type)) return;
    const componentName = data.componentName as string | undefined;
    this.commonUIQueue.add({ type, componentName });
    if (type === 'Preload') {
      const closedOverlay = { componentName, type };
      setTimeout(
        () => this.host.invokeEmitOn.emit(CommonUIEvent.onCloseClick, closedOverlay),
        PRELOAD_TIME_MS,
      );
    } else if (type === 'Dialog') this.notices.openDialog(data);
    else if (type === 'Toast') this.notices.openToast(typeof content === 'string' ? content : data);
    else {
      this.lastKey = Math.max(Date.now(), this.lastKey + 1);
      this.openOverlays.set(type, { type, key: this.lastKey, componentName: componentName ?? '', data });
    }
  }

  /** A view that stays has an area only while there is something to see. */
  private readonly onQueue = (count: number): void => {
    if (!this.isResident) return;
    log('[common-ui] commonUIQueue.number', count);
    this.commonUIQueue.printf();
    if (count === 0) {
      log('[common-ui] commonUIQueue 长度为0，触发变小不可见 兜底检测');
      this.shrink();
      return;
    }
    log('[common-ui] commonUIQueue，可见，兜底检测');
    const { currentCommonUIName: name, bounding } = this;
    this.host.invokeEmitOn.emit(HybridActionName.setDefaultSizeBrowserView, { name, bounding });
  };

  private shrink(): void {
    const { currentCommonUIName: name } = this;
    this.host.invokeEmitOn.emit(HybridActionName.setMiniSizeBrowserView, { name });
  }

  /**
   * The page that opened a view for a single overlay closes it again. If it doesn't, the view closes itself, because an
   * empty view over the lesson would swallow every click.
   */
  private readonly closeViewWhenEmpty = (): void => {
    clearTimeout(this.closeTimer);
    if (this.isResident) return;
    if (this.openOverlays.size > 0 || this.notices.openCount > 0) {
      this.hasShownOverlay = true;
      return;
    }
    this.closeTimer = setTimeout(
      () => this.closeView(),
      EMPTY_LIMITS_MS[this.hasShownOverlay ? 'after' : 'before'],
    );
  };

  /**
   * Closes the view if `UIInject` isn't called, because the classroom page has gone before that. A view that is kept ready
   * gets its name from the client only when an overlay needs it, so the time begins with the name.
   */
  private closeUnlessCalled(wasNamed = false): void {
    this.closeTimer = setTimeout(() => {
      if (wasNamed) this.closeView();
      else this.closeUnlessCalled(Boolean(this.host.__browserViewName__));
    }, CALL_LIMIT_MS);
  }

  private closeView(): void {
    const name = this.currentCommonUIName || this.host.__browserViewName__;
    RoomLogger.warn('pages', '[common-ui] nothing to show, the view goes', name);
    if (!name) return;
    this.host.bvManager.destroyBrowserView({ name }).catch(error => console.error('[common-ui]', error));
  }

  private listen(): void {
    const { invokeEmitOn } = this.host;
    invokeEmitOn.on(RoomViewEvent.commonUIClose, ({ name, all, componentName }) => {
      if (name !== this.currentCommonUIName) return;
      if (all) {
        log('[common-ui] 置底检测, 把未删除元素, 全部删除');
        this.reset();
      } else if (componentName) {
        log('[common-ui] 删除组件', componentName);
        if (this.notices.closeDialogs(componentName)) this.commonUIQueue.removeByName(componentName);
      }
    });
    invokeEmitOn.on(CommonUIEvent.onCloseClick, closedOverlay => {
      const closesItself = closedOverlay && this.isShared && AUTO_CLOSING_TYPES.includes(closedOverlay.type);
      if (closesItself) this.commonUIQueue.removeByName(closedOverlay.componentName);
    });
    invokeEmitOn.on(RoomViewEvent.commonUIGlobalErrorReset, () => {
      if (this.isShared) this.handlerError();
    });
  }

  /**
   * A way out for a student if an overlay in the shared view doesn't close: Ctrl, Shift, Alt and "+", or twelve clicks
   * into the corner of the window.
   */
  private armEmergencyReset(): void {
    log('[common-ui] register onKeyCode 快捷键销毁');
    addEventListener('keydown', ({ ctrlKey, shiftKey, altKey, keyCode }) => {
      if (!ctrlKey || !shiftKey || !altKey || keyCode !== PLUS_KEY) return;
      log('[common-ui] 快捷键销毁');
      this.handlerError();
    });
    addEventListener('click', ({ clientX, clientY }) => {
      if (
        clientX > CORNER_SIZE_PX ||
        clientY > CORNER_SIZE_PX ||
        ++this.cornerClickCount < CORNER_CLICK_COUNT
      )
        return;
      log('[common-ui] 点击 12次 销毁');
      this.cornerClickCount = 0;
      this.handlerError();
    });
  }
}
