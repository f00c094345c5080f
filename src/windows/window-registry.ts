import { BwLog } from '../base/log/logger';
import { windows } from '../shell';
import type { Window, WindowOptions } from '../shell/types';
import { type PageSettings, webPreferencesConf } from './page-settings';
import { WindowController } from './window-controller';

/**
 * One window of the registry. Closing it leaves the client running. Its page gets the safe settings, and isn't told
 * the window's id.
 */
class RegisteredWindow extends WindowController {
  constructor() {
    super('BW', { quitsOnClose: false, injectsWindowId: false, reportsLoads: false });
  }

  /** Only `file:` addresses are files here; a bare path is an address like any other. */
  override _loadURL(address: string): void {
    if (/^file:\/\//i.test(address)) this.load(address, 'file', 'load file path error');
    else this.load(address, 'page');
  }
}

/** Any number of windows, addressed by their ids. */
export class WindowRegistry {
  private readonly controllers = new Map<number, WindowController>();

  _create(options: WindowOptions = {}, settings: PageSettings = {}): Window {
    const controller = new RegisteredWindow();
    const safeSettings = webPreferencesConf._getSafeConfig();
    const window = controller._create(options, { ...safeSettings, ...settings });
    BwLog.info(`创建bw, bw Id: ${window.id}`, JSON.stringify(safeSettings));
    this.controllers.set(window.id, controller);
    return window;
  }

  /** The controller of a registered window offers every operation on it. */
  of(id: number | undefined): WindowController {
    if (!id) throw new Error('id is a mandatory parameter');
    const controller = this.controllers.get(id);
    if (!controller) throw new Error(`no window is registered under ${id}`);
    return controller;
  }

  /** Closes the window and forgets it. */
  _closeBw(id: number | undefined): void {
    if (!id) throw new Error('id is a mandatory parameter');
    const controller = this.controllers.get(id);
    this.controllers.delete(id);
    if (controller?.isOpen) controller._closeBw();
  }

  _destroyOthers(id: number): void {
    for (const controller of this.openControllers(id)) controller._destroy();
  }

  _destroyAll(): void {
    for (const controller of this.openControllers()) controller._destroy();
    this.controllers.clear();
  }

  _closeOthers(id: number): void {
    for (const controller of this.openControllers(id)) controller._closeBw();
  }

  _closeAll(): void {
    for (const controller of this.openControllers()) controller._closeBw();
  }

  private openControllers(exceptId?: number): WindowController[] {
    return [...this.controllers]
      .filter(([id, { isOpen }]) => id !== exceptId && isOpen)
      .map(([, controller]) => controller);
  }

  _getAllWindow(): Window[] {
    return windows.all();
  }
}
