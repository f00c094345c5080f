import type { EngineSession } from '../engine/session';
import { inBackground } from '../tools/in-background';
import type { ShellPage } from './page';

const WINDOW_BOUNDS = { left: 80, top: 80, width: 1100, height: 760 };

/** The ids of open developer tools, by window: the engine has one set of tools for all pages of a window. */
const toolsTargetIds = new WeakMap<object, string>();

/** The engine's developer tools for a page, in a window of their own. */
export class DevTools {
  constructor(
    private readonly page: ShellPage,
    private readonly getBrowser: () => EngineSession,
  ) {}

  /** The key of the page's tools: its window, or the page itself where it lies in none. */
  private get toolsKey(): object {
    return this.page.window ?? this.page;
  }

  get isOpen(): boolean {
    return toolsTargetIds.has(this.toolsKey);
  }

  open(): void {
    inBackground(this.openOnce());
  }

  private async openOnce(): Promise<void> {
    if (this.isOpen || !this.page.session) return;
    const [browser, key] = [this.getBrowser(), this.toolsKey];
    const { targetId } = await browser.send('Target.openDevTools', { targetId: this.page.session.target.id });
    toolsTargetIds.set(key, targetId);
    const unsubscribe = browser.on('Target.targetDestroyed', event => {
      if (event.targetId !== targetId) return;
      toolsTargetIds.delete(key);
      unsubscribe();
    });
    // Windows of the engine come up out of sight.
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
    await browser.send('Browser.setWindowBounds', { windowId, bounds: WINDOW_BOUNDS });
  }

  close(): void {
    const targetId = toolsTargetIds.get(this.toolsKey);
    if (targetId) inBackground(this.getBrowser().send('Target.closeTarget', { targetId }));
  }
}
