import { setTimeout as delay } from 'node:timers/promises';
import { hideMinimizedWindow, type Pointer, showHiddenWindow, tryOrWarn } from '../desktop/windows/native';
import type { X11Desktop } from '../engine/x11-desktop';
import { inBackground } from '../tools/in-background';

const MAX_CHECKS = 100;

/**
 * A window of the operating system, changed without the engine. Where the system offers no access to it, calls do
 * nothing.
 */
export class NativeWindow {
  /** 0 until it is known. */
  handle = 0;
  private x11Desktop: X11Desktop | null = null;
  isShown = true;
  private resolveFound: (isFound: boolean) => void = () => {};
  private readonly whenFound = new Promise<boolean>(resolve => {
    this.resolveFound = resolve;
  });
  private skipsTaskbar = false;
  /** The window that `hideMinimizedWindow` has hidden. */
  private hiddenWindow: Pointer = null;

  constructor(
    private readonly whenX11Ready: Promise<X11Desktop | null>,
    /** By this end of its title the window is found, once the engine has told the system of it. */
    private readonly titleEnd: string,
  ) {}

  startSearch(): void {
    inBackground(this.search().finally(() => this.resolveFound(this.handle !== 0)));
  }

  private async search(): Promise<void> {
    this.x11Desktop = await this.whenX11Ready;
    for (let count = 0; this.x11Desktop && !this.handle && count < MAX_CHECKS; count++) {
      this.handle = await this.x11Desktop.findWindowId(this.titleEnd);
      if (!this.handle) await delay(10);
    }
  }

  async setFrame(hasFrame: boolean): Promise<void> {
    if (await this.whenFound) await this.x11Desktop?.setFrame(this.handle, hasFrame);
  }

  async setIcon(size: number, pixels: Buffer): Promise<void> {
    if (await this.whenFound) await this.x11Desktop?.setIcon(this.handle, size, pixels);
  }

  async removeBackground(): Promise<void> {
    if (await this.whenFound) this.x11Desktop?.removeBackground(this.handle);
  }

  /** False where a window cannot be hidden. */
  async setShown(isShown: boolean): Promise<boolean> {
    if (isShown && this.hiddenWindow) {
      tryOrWarn(() => showHiddenWindow(this.hiddenWindow));
      this.hiddenWindow = null;
    }
    if (!(await this.whenFound)) return false;
    if (isShown === this.isShown) return true;
    this.isShown = isShown;
    this.x11Desktop?.setShown(this.handle, isShown);
    if (!isShown) return true;
    await this.waitUntilVisible();
    // A window manager forgets what it knew of a hidden window.
    if (this.skipsTaskbar) await this.x11Desktop?.setSkipTaskbar(this.handle, true);
    return true;
  }

  /**
   * On Windows, hides a minimised window until `setShown(true)`. Otherwise its button would stay in the task bar, and one
   * click there would put the home page over a class.
   */
  hideMinimized(): void {
    if (process.platform === 'win32')
      this.hiddenWindow ??= tryOrWarn(() => hideMinimizedWindow(this.titleEnd)) ?? null;
  }

  /**
   * Waits until the window is on the screen. Before that the window manager ignores requests for it, and the
   * browser's requests may arrive before ours.
   */
  private async waitUntilVisible(): Promise<void> {
    for (let count = 0; count < MAX_CHECKS && (await this.x11Desktop?.isAppearing(this.handle)); count++) {
      await delay(10);
    }
  }

  async setSkipTaskbar(skipsTaskbar: boolean): Promise<void> {
    if (skipsTaskbar === this.skipsTaskbar) return;
    this.skipsTaskbar = skipsTaskbar;
    if (await this.whenFound) await this.x11Desktop?.setSkipTaskbar(this.handle, skipsTaskbar);
  }
}
