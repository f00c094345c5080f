import { BvmLog } from '../../base/log/logger';
import type { QELBrowserView } from './browser-view';

/**
 * How long to wait before the next overlay's page is loaded. At its start the lesson needs the computer for itself; after
 * an overlay the next one may be wanted soon.
 */
const PREPARE_DELAYS_MS = {
  /** After the class was entered. */
  entry: 6000,
  /** After an overlay was opened. It may stay for long, as the groups' board does for a whole contest. */
  opening: 10_000,
  /** After an overlay was closed. */
  closing: 300,
};

/**
 * Loads the overlays' page before the next overlay is asked for, so that a child sees praise at once. The page lies
 * out of sight in the class's window until it becomes the view of an overlay.
 */
export class SpareOverlay {
  private spare: { view: QELBrowserView; url: string } | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly createView: (url: string) => QELBrowserView) {}

  prepare(url: string, occasion: keyof typeof PREPARE_DELAYS_MS): void {
    clearTimeout(this.timer);
    if (this.spare?.url === url) return;
    this.timer = setTimeout(() => {
      this.destroy();
      try {
        this.open(url);
      } catch (error) {
        BvmLog.warn('no spare overlay', error);
      }
    }, PREPARE_DELAYS_MS[occasion]);
  }

  private open(url: string): void {
    const view = this.createView(url);
    this.spare = { view, url };
    view.view.setVisible(false);
    view.page.on('process-gone', () => {
      if (this.spare?.view === view) this.destroy();
    });
  }

  /**
   * Hands the spare view out, if it has this address. Even one that is still loading is ready sooner than a new one.
   */
  take(url: string): QELBrowserView | undefined {
    if (this.spare?.url !== url) return undefined;
    const { view } = this.spare;
    this.spare = undefined;
    view.view.setVisible(true);
    return view;
  }

  destroy(): void {
    clearTimeout(this.timer);
    this.spare?.view.destroy();
    this.spare = undefined;
  }
}
