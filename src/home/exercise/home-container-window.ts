import { inBackground } from '../../base/log/background';
import { BeforeClassLog } from '../../base/log/logger';
import { sleep } from '../../base/tools/tasks';
import { renderProtocol } from '../../config';
import type { ContainerLoadOptions, ContainerView, HostWindowAdaptor } from '../../containers';
import type { Rectangle } from '../../shell/types';
import { BEFORE_BROWSERVIEW_TYPE, BEFORE_EVENT_NAME } from '../../vocabulary';
import { bridgeScript } from '../../windows/bridge-scripts';
import { baseSafeConfig } from '../../windows/page-settings';
import { BVInitBounds, type BVInstance } from '../views/before-class-view';
import type { BeforeClassBvManager } from '../views/before-class-view-manager';
import { createLostViewDetails } from '../views/common-views';

/** Parameters that come first in a container's address. */
const LEADING_PARAMETERS = ['isContainer', 'isCloseFileProtocol', 'cache'];

/** How long a game needs to draw itself after it has got its size. */
const DRAWING_MS = 1000;

/** Opens views over the home window for containers. */
export class HomeContainerWindow implements HostWindowAdaptor {
  /** View ids, by the container's name. */
  private readonly viewIds = new Map<string, number>();

  constructor(private readonly views: BeforeClassBvManager) {}

  /** Opens the container's view in front, one pixel large. It fills the window from its first question on. */
  async load(options: ContainerLoadOptions): Promise<ContainerView> {
    const view = await this.addBrowserView(options);
    this.views.setFrontBV(view.id);
    return { page: view.page, remove: () => void this.removeView(view.id) };
  }

  checkAlive(name: string): boolean {
    return this.viewOf(name) !== undefined;
  }

  destroyBrowserView(name: string): Promise<boolean> {
    return this.removeView(this.viewIds.get(name) ?? 0);
  }

  /** Ends a view by its id: a later game may have the name by now. */
  private async removeView(id: number): Promise<boolean> {
    return this.views.findById(id) !== undefined && this.views.destroyBrowserView(id);
  }

  bvResize(name: string, bounds: Rectangle): void {
    BeforeClassLog.debug('BeforeClassBVMAdaptor bvResize ', JSON.stringify(bounds));
    const view = this.viewOf(name);
    if (!view) throw new Error(`there is no view ${name}`);
    view.resize(bounds);
    inBackground('background of a game', addBackground(view));
  }

  private viewOf(name: string): BVInstance | undefined {
    return this.views.findById(this.viewIds.get(name) ?? 0);
  }

  private async addBrowserView(options: ContainerLoadOptions): Promise<BVInstance> {
    const { name, width, height } = options;
    const windowBounds = this.views.getHostBounds();
    const size = { width: width || windowBounds.width, height: height || windowBounds.height };
    const bounds = { ...BVInitBounds, ...size, transparent: true };
    const view = await this.views.createBrowserView(
      { ...baseSafeConfig, plugins: true, isolation: true, bridge: bridgeScript('beforeClassBV') },
      { type: BEFORE_BROWSERVIEW_TYPE.CODE_BV, bounds, alias: name },
    );
    if (!view) throw new Error(`the view ${name} could not be made`);
    this.viewIds.set(name, view.id);
    this.closeWhenLost(view);
    await this.loadUrl(view, options);
    return view;
  }

  private async loadUrl(view: BVInstance, { url, urlSearch }: ContainerLoadOptions): Promise<void> {
    const query = orderQuery(urlSearch?.query);
    try {
      await view.loadURL(`${url}?${new URLSearchParams(query)}`, { query });
    } catch (error) {
      BeforeClassLog.error('BeforeClassBVMAdaptor Load URL failed:', error);
      throw error;
    }
  }

  /**
   * A game covers the whole home page, including the buttons that lead out. So a game that hangs, or was led to a
   * blocked address, is closed like one that has crashed, and the home page is told.
   */
  private closeWhenLost(view: BVInstance): void {
    const { page } = view;
    const closeLost = () => {
      const details = createLostViewDetails(view);
      void this.views.destroyBrowserView(view.id);
      this.views.events.emitTo('*', BEFORE_EVENT_NAME.AFTER_BV_ACTIVATED, details);
    };
    page.on('process-gone', closeLost);
    // While a game loads, a weak computer may be busy for long. Its own time limit ends a load that hangs.
    page.on('unresponsive', () => page.isLoading || closeLost());
    page.on('did-navigate', url => url.startsWith(renderProtocol.unSafe) && closeLost());
  }
}

/**
 * Gives a game a white background, because some games have none of their own. This is done only when the game is drawn:
 * until then its view is transparent, and the home page below says that the game is coming. White would be a flash.
 */
async function addBackground({ view }: BVInstance): Promise<void> {
  await sleep(DRAWING_MS);
  if (!view.isDestroyed) view.setBackgroundColor('white');
}

function orderQuery(query: Record<string, unknown> = {}): Record<string, string> {
  const parameters: Record<string, unknown> = { ...query, isCloseFileProtocol: 0 };
  const names = [...LEADING_PARAMETERS.filter(name => name in parameters), ...Object.keys(parameters)];
  return Object.fromEntries(names.map(name => [name, String(parameters[name])]));
}
