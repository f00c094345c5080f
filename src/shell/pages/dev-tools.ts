import type { EngineSession } from '../engine/session';
import { inBackground } from '../tools/in-background';
import type { ShellPage } from './page';

const PLACE = { left: 80, top: 80, width: 1100, height: 760 };

/** The engine's developer tools for one page, in a window of their own. */
export class DevTools {
  private target = '';

  constructor(
    private readonly page: ShellPage,
    private readonly browser: () => EngineSession,
  ) {}

  get isOpen(): boolean {
    return this.target !== '';
  }

  open(): void {
    inBackground(this.openOnce());
  }

  private async openOnce(): Promise<void> {
    if (this.isOpen || !this.page.session) return;
    const browser = this.browser();
    const { targetId } = await browser.send('Target.openDevTools', { targetId: this.page.session.target.id });
    this.target = targetId;
    const stop = browser.on('Target.targetDestroyed', event => {
      if (event.targetId !== targetId) return;
      this.target = '';
      stop();
    });
    // Windows of the engine come up out of sight.
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
    await browser.send('Browser.setWindowBounds', { windowId, bounds: PLACE });
  }

  close(): void {
    if (this.isOpen) inBackground(this.browser().send('Target.closeTarget', { targetId: this.target }));
  }
}
