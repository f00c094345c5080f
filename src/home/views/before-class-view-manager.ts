import { BvmLog } from '../../base/log/logger';
import type { Rectangle, Unsubscribe, Window } from '../../shell/types';
import { BEFORE_BROWSERVIEW_TYPE, BEFORE_EVENT_NAME } from '../../vocabulary';
import { Events } from '../../vocabulary/emitter';
import type { PageSettings } from '../../windows/page-settings';
import { type BeforeClassBVConfig, type BeforeClassBVInfo, BVInstance } from './before-class-view';
import { MainEventsCenter } from './events-center';

/** Pixels. Smaller changes of the window's size are left to the auto-resizing of the views. */
const RESIZE_STEP = 10;

/** The views over the home window, in the order in which they came. */
export class BVPool {
  private readonly views = new Map<number, BVInstance>();
  /** The same views, the front one first. */
  private order: BVInstance[] = [];

  constructor(private readonly events: MainEventsCenter) {}

  get size(): number {
    return this.views.size;
  }

  addBV(view: BVInstance): void {
    if (this.views.has(view.id)) throw new Error(`BrowserView instance with id ${view.id} already exists`);
    this.views.set(view.id, view);
    this.order.unshift(view);
    this.events.addPageContents(view.name, view.page);
  }

  removeBV(id: number): boolean {
    if (!this.views.delete(id)) return false;
    this.order = this.order.filter(view => view.id !== id);
    this.events.removePageContents(id);
    return true;
  }

  findById(id: number): BVInstance | undefined {
    return this.views.get(id);
  }

  findByName(name: string): BVInstance | undefined {
    return this.getAllInstances().find(view => view.name === name);
  }

  getAllInstances(): BVInstance[] {
    return [...this.views.values()];
  }

  findAllByType(type: BEFORE_BROWSERVIEW_TYPE): BVInstance[] {
    return this.getAllInstances().filter(view => view.type === type);
  }

  moveToFront(id: number): void {
    const view = this.views.get(id);
    if (view) this.order = [view, ...this.order.filter(other => other !== view)];
  }

  isFrontmost(id: number): boolean {
    return this.order[0]?.id === id;
  }

  getBVOrder(): number[] {
    return this.order.map(({ id }) => id);
  }

  getBVOrderByType(type: BEFORE_BROWSERVIEW_TYPE): number[] {
    return this.order.filter(view => view.type === type).map(({ id }) => id);
  }

  findTopByType(type: BEFORE_BROWSERVIEW_TYPE): BVInstance | undefined {
    return this.order.find(view => view.type === type);
  }

  clear(): void {
    for (const { id } of this.getAllInstances()) this.removeBV(id);
  }
}

/** Opens, stacks and ends the views that lie over the home page. */
export class BeforeClassBvManager {
  readonly events = new MainEventsCenter();
  /** `uncovered`: a game has given way to the home page. */
  readonly gameEvents = new Events<{ uncovered: [] }>();
  bvPoolManager = new BVPool(this.events);
  /** The home window. */
  bw: Window | null = null;
  private unwatch: Unsubscribe = () => {};

  async bootstrap(window?: Window): Promise<void> {
    this.events.start();
    if (window) this.setBW(window);
  }

  /** Views of a previous window are not carried over. */
  setBW(window: Window): void {
    if (window === this.bw) return;
    this.unwatch();
    this.bw = window;
    this.events.addPageContents(BEFORE_BROWSERVIEW_TYPE.MAIN_WINDOW, window.page);
    this.bvPoolManager = new BVPool(this.events);
    BvmLog.info(`[课前_BV] 初始化宿主窗口 bwid=${window.id}`);
    this.unwatch = this.followWindow(window);
  }

  private followWindow(window: Window): Unsubscribe {
    let lastBounds = window.getContentBounds();
    return window.on('resize', () => {
      const bounds = window.getContentBounds();
      const change = Math.max(
        Math.abs(bounds.width - lastBounds.width),
        Math.abs(bounds.height - lastBounds.height),
      );
      if (change < RESIZE_STEP) return;
      lastBounds = bounds;
      this.resizeAll(bounds);
    });
  }

  private get host(): Window {
    if (!this.bw) throw new Error('the before-class views have no window');
    return this.bw;
  }

  /** Makes a view on top, with nothing loaded. */
  async createBrowserView(
    settings: PageSettings,
    config: BeforeClassBVConfig,
  ): Promise<BVInstance | undefined> {
    BvmLog.info('[课前_BV] createBrowserView staticSize=', config.bounds);
    try {
      const view = new BVInstance(this.host, this.events, settings, config);
      this.host.addView(view.view);
      this.bvPoolManager.addBV(view);
      return view;
    } catch (error) {
      BvmLog.error(`[课前_BV] createBV error: ${(error as Error).message}`);
      return undefined;
    }
  }

  async destroyBrowserView(id: number): Promise<boolean> {
    const view = this.bvPoolManager.findById(id);
    if (!view) {
      BvmLog.error(`[课前_BV] destroyBrowserView error: bv no found id=${id}`);
      return false;
    }
    this.bvPoolManager.removeBV(id);
    try {
      view.destroy();
      this.emitUncovered(view);
      return true;
    } catch (error) {
      BvmLog.error(`[课前_BV] destroyBrowserView error: id=${id} ${(error as Error).message}`);
      return false;
    }
  }

  /** Ends all views, even if one of them fails to end. */
  async destroyAllBV(): Promise<void> {
    for (const { id } of this.getAllBVs()) await this.destroyBrowserView(id);
  }

  async destroy(): Promise<void> {
    await this.destroyAllBV();
    this.bvPoolManager.clear();
  }

  /** False for an unknown view. */
  async updateBrowserView({
    id,
    ...change
  }: {
    id: number;
    bounds?: Rectangle;
    url?: string;
  }): Promise<boolean> {
    const view = this.bvPoolManager.findById(id);
    await view?.update(change);
    return view !== undefined;
  }

  getAllBVs(): BVInstance[] {
    return this.bvPoolManager.getAllInstances();
  }

  getAllBrowserViewsByType(type: BEFORE_BROWSERVIEW_TYPE): BVInstance[] {
    return this.bvPoolManager.findAllByType(type);
  }

  findById(id: number): BVInstance | undefined {
    return this.bvPoolManager.findById(id);
  }

  /** Finds a view by its id or its name. */
  private find(idOrName: number | string): BVInstance | undefined {
    return typeof idOrName === 'number'
      ? this.bvPoolManager.findById(idOrName)
      : this.bvPoolManager.findByName(idOrName);
  }

  async getBVInfo(id: number): Promise<BeforeClassBVInfo | undefined> {
    return this.bvPoolManager.findById(id)?.getBaseInfo();
  }

  async getAllBVBaseInfo(): Promise<BeforeClassBVInfo[]> {
    return this.getAllBVs().map(view => view.getBaseInfo());
  }

  async setBVFocus(idOrName: number | string): Promise<true> {
    this.find(idOrName)?.setFocus();
    return true;
  }

  setFrontBV(idOrName: number | string): true {
    BvmLog.info(`[课前_BV] setFrontBV=${idOrName}`);
    const view = this.find(idOrName);
    // A game that is parked beside the window may be first in the order, when the views before it have been closed.
    if (view && !(view.isInsideWindow && this.bvPoolManager.isFrontmost(view.id))) {
      view.set2Front();
      this.bvPoolManager.moveToFront(view.id);
    }
    return true;
  }

  /**
   * Sends a view to the back, so that the next one comes to the front. Returns false when there is no other view. Then
   * a page stays where it is, but a game is parked beside the window, because it covers the home page and all its
   * buttons.
   */
  async setBackendBV(idOrName: number | string): Promise<boolean> {
    const view = this.find(idOrName);
    if (this.bvPoolManager.size < 2) {
      BvmLog.error(`[课前_BV] 容器无法切换到后台 ${this.bvPoolManager.size}`);
      if (view?.isCodeType) {
        view.codeTypeSizeHandler(false);
        this.emitUncovered(view);
      }
      return false;
    }
    if (!view) throw new Error(`there is no view ${idOrName}`);
    const [frontId, nextId = 0] = this.bvPoolManager.getBVOrder();
    BvmLog.info(
      `[课前_BV] setBackendBV，idOrName=${idOrName} fid=${view.id} nowOrde=${this.bvPoolManager.getBVOrder()}`,
    );
    view.codeTypeSizeHandler(false);
    this.emitUncovered(view);
    if (view.id !== frontId) return true;
    this.setFrontBV(nextId);
    BvmLog.info(`[课前_BV] newOrder=${this.bvPoolManager.getBVOrder().join('_')}`);
    return true;
  }

  /** Whether a game covers the home page. */
  get isCovered(): boolean {
    return this.getAllBVs().some(({ isCodeType, isInsideWindow }) => isCodeType && isInsideWindow);
  }

  private emitUncovered({ isCodeType }: BVInstance): void {
    if (isCodeType && !this.isCovered) this.gameEvents.emit('uncovered');
  }

  getHostBounds(): Rectangle {
    return this.host.getContentBounds();
  }

  resizeAll(bounds = this.getHostBounds()): void {
    for (const view of this.getAllBVs()) view.resizeFromBW(bounds);
  }

  resizeBrowserView(id: number, bounds = this.getHostBounds()): void {
    this.bvPoolManager.findById(id)?.resize(bounds);
  }

  send2BWMessage(message: unknown): void {
    this.events.emitTo('*', BEFORE_EVENT_NAME.PASS_MESSAGE, message);
  }
}

export const beforeClassBvManager = new BeforeClassBvManager();
