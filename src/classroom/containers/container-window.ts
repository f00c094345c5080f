import { inBackground } from '../../base/log/background';
import type { ContainerLoadOptions, ContainerView, HostWindowAdaptor } from '../../containers';
import type { MainWindow } from '../rooms/main-window';

/** Lends the views of the classroom window to its containers. */
export class ZozodAdHostWindowAdaptor implements HostWindowAdaptor {
  private hasEnded = false;
  /** The containers that the teacher has shown, the latest last. */
  private shownNames: string[] = [];

  constructor(
    private readonly window: MainWindow,
    openD3D: boolean,
  ) {
    window.browserViewManager?.setOpenD3D(openD3D);
  }

  async load({ x, y, width, height, ...options }: ContainerLoadOptions): Promise<ContainerView> {
    const { name } = options;
    if (this.hasEnded) throw new Error(`the class has ended, ${name} stays closed`);
    this.window.addBrowserView({ ...options, bounding: { x, y, width, height } });
    const page = this.window.browserViewManager?.getBrowserViewPageContents({ name });
    if (!page) throw new Error(`the window has no view for ${name}`);
    // An activity that comes late, or comes back after a crash, must not cover what the teacher has shown since.
    const laterNames = this.shownNames.slice(this.shownNames.indexOf(name) + 1);
    for (const shownName of [name, ...laterNames])
      if (this.checkAlive(shownName)) this.setTopBrowserView(shownName);
    return { page, remove: () => inBackground(`end of ${name}`, this.destroyBrowserView(name)) };
  }

  /** The teacher shows the container, or takes it away. */
  setShown(name: string, isShown: boolean): void {
    this.shownNames = [
      ...this.shownNames.filter(shownName => shownName !== name),
      ...(isShown ? [name] : []),
    ];
  }

  /** The class is over: no view is lent any more. */
  end(): void {
    this.hasEnded = true;
  }

  checkAlive(name: string): boolean {
    return this.window.checkAlive(name);
  }

  destroyBrowserView(name: string): Promise<boolean> {
    return this.window.destroyBrowserView({ name });
  }

  setTopBrowserView(name: string): void {
    const raising = this.window.browserViewManager?.setTopBrowserView(name);
    if (raising) inBackground(`${name} to the top`, raising);
  }
}

/** Whether video is drawn natively below the views: the first of these members that is there decides. */
export function shouldOpenD3D(
  {
    enableBVShowHide,
    openD3D,
    d3dType,
  }: { enableBVShowHide?: unknown; openD3D?: unknown; d3dType?: unknown },
  storedForAI: () => unknown,
): boolean {
  const choice = enableBVShowHide ?? openD3D ?? (d3dType === 1 ? storedForAI() : false);
  return Boolean(Number(choice));
}
