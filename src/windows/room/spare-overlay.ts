import { BvmLog } from '../../base/log/logger';
import type { QELBrowserView } from './browser-view';

/** The lesson needs the computer more than the next overlay does, most of all at its start. Praise may follow an answer soon. */
const PREPARE_AFTER = {
  overlay: 300,
  entry: 6000,
  /** After an overlay was opened that stays, as the groups' board does for a whole contest. */
  opening: 10_000,
};

/**
 * The overlays' page, loaded again before the next overlay is asked for: a child sees praise while it is still news. It lies
 * out of sight in the class's window until it becomes the view of an overlay.
 */
export class SpareOverlay {
  private spare: { view: QELBrowserView; url: string } | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly make: (url: string) => QELBrowserView) {}

  prepare(url: string, after: keyof typeof PREPARE_AFTER): void {
    clearTimeout(this.timer);
    if (this.spare?.url === url) return;
    this.timer = setTimeout(() => {
      this.end();
      try {
        this.open(url);
      } catch (error) {
        BvmLog.warn('no spare overlay', error);
      }
    }, PREPARE_AFTER[after]);
  }

  private open(url: string): void {
    const view = this.make(url);
    this.spare = { view, url };
    view.view.setVisible(false);
    view.page.on('process-gone', () => {
      if (this.spare?.view === view) this.end();
    });
  }

  /** Hands the spare view out, if it has this address. Still loading, it is there sooner than another would be. */
  take(url: string): QELBrowserView | undefined {
    if (this.spare?.url !== url) return undefined;
    const { view } = this.spare;
    this.spare = undefined;
    view.view.setVisible(true);
    return view;
  }

  end(): void {
    clearTimeout(this.timer);
    this.spare?.view.destroy();
    this.spare = undefined;
  }
}
