import { join } from 'node:path';
import { renderProtocol, STATIC_PATH, studentAppConfig } from '../../config';
import { beforeClassBvManager } from '../../home/views/before-class-view-manager';
import { bridgeScript } from '../../windows/bridge-scripts';
import { markAsTool } from '../../windows/tool-windows';
import { WindowController } from '../../windows/window-controller';

/** A window in which developers call any method of the first generation's host object. */
export class ActionWindow extends WindowController {
  /**
   * `serveCalls` makes the main process answer isolated pages. With the older window manager only this page needs that.
   */
  constructor(private readonly serveCalls: () => void) {
    super('actionWindow');
  }

  bootstrap(): void {
    if (this.isOpen) return;
    this.serveCalls();
    const icon = join(STATIC_PATH, studentAppConfig._get('icon'));
    const window = this._create(
      { title: 'v1 action test', icon, frame: true, movable: true, resizable: true },
      { isolation: true, bridge: bridgeScript('home-isolated') },
    );
    markAsTool(window);
    // The methods for views only answer pages that are registered there by a name.
    beforeClassBvManager.events.addPageContents(this.bwName, window.page);
    this._loadURL(renderProtocol.actionDebug);
  }
}
