import { join } from 'node:path';
import { inBackground } from '../../base/log/background';
import { renderProtocol, STATIC_PATH, studentAppConfig } from '../../config';
import { desktop } from '../../shell';
import type { Unsubscribe, Window } from '../../shell/types';
import { bridgeScript } from '../../windows/bridge-scripts';
import { markAsTool } from '../../windows/tool-windows';
import { WindowController } from '../../windows/window-controller';
import { DebugAction } from './debug-action';

const SIZE = { width: 400, height: 600, minWidth: 400, minHeight: 600 };

/** A window with debug tools for the running client. They act on the window that had the focus when it was opened. */
export class DebugWindow extends WindowController {
  private focusBw: Window | null = null;
  private isOpening = false;
  private shortcut: Unsubscribe | undefined;
  private readonly debugAction: DebugAction;

  constructor(openActionTest: () => void) {
    super('debug', { quitsOnClose: false });
    this.debugAction = new DebugAction(() => this.target, openActionTest);
  }

  /** Registers the shortcut in every build. In the builds for families, the page asks for a code. */
  bootstrap(): void {
    this.shortcut ??= desktop.registerShortcut('CommandOrControl+Shift+Z', () =>
      inBackground('debug window', this.instance()),
    );
  }

  async instance(): Promise<void> {
    const focusedWindow = this._getFocusedWindow();
    if (!focusedWindow || this.isOpen || this.isOpening) return;
    this.focusBw = focusedWindow;
    this.isOpening = true;
    try {
      const { workArea } = await desktop.getPrimaryDisplay();
      this.open(workArea.x + workArea.width - SIZE.width, workArea.y);
    } finally {
      this.isOpening = false;
    }
  }

  private open(x: number, y: number): void {
    const appearance = { title: '调试工具', icon: join(STATIC_PATH, studentAppConfig._get('icon')) };
    const window = this._create(
      { ...SIZE, x, y, ...appearance, frame: true, movable: true, resizable: true },
      { isolation: true, bridge: bridgeScript('debugBridge') },
    );
    markAsTool(window);
    window.once('closed', this.debugAction.serve(window));
    this._listener();
    this._loadURL(renderProtocol.debug);
  }

  /** The window that the tools act on. When it has closed, the one that has the focus takes its place. */
  private get target(): Window | null {
    if (this.focusBw && !this.focusBw.isDestroyed) return this.focusBw;
    const focusedWindow = this._getFocusedWindow();
    this.focusBw = focusedWindow === this.BW ? null : focusedWindow;
    return this.focusBw;
  }
}
