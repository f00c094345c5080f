import { setTimeout as delay } from 'node:timers/promises';
import { studentAppConfig } from '../../config';
import { windows } from '../../shell';
import type { MessageEvent, Page, Rectangle, Size, Unsubscribe, View, Window } from '../../shell/types';
import { bridgeScript, toPageOptions } from '../bridge-scripts';
import { type OverlayHub, type OverlayKind, overlayHub, type RoomWindow, UITYPE } from './overlay-hub';

/** A page that hasn't drawn by then counts as shown. Otherwise the time of a toast would never begin, and it would stay. */
const MAX_DRAWING_MS = 5000;

/** How long a toast stays after the page that asked for it has closed. */
const ORPHANED_TOAST_MS = 2000;

/** The asking page and where it is shown. */
export type OverlayRequest = Pick<MessageEvent, 'page' | 'window'>;

interface Overlay {
  view: View;
  /** The page that asked for it. */
  opener: Page;
  /** Remove the listeners that close the overlay or change its place. */
  unsubscribers: Unsubscribe[];
}

/** What an overlay shows and how its page is told. */
interface OverlayContent {
  /** The overlay's place in a window with such a content. */
  boundsIn(content: Size): Rectangle;
  load(page: Page): Promise<void>;
  /** The script that fills the loaded page. */
  script: string;
}

/** The views of one kind of overlay, by the ids of their pages. */
export class OverlayViews {
  private readonly overlays = new Map<number, Overlay>();

  constructor(
    private readonly kind: OverlayKind,
    private readonly hub: OverlayHub = overlayHub,
  ) {}

  find(id: number): Overlay | undefined {
    return this.overlays.get(id);
  }

  /** Shows an overlay above everything in the window. One that can't be shown leaves nothing behind. */
  async open(
    { page: opener }: OverlayRequest,
    window: Window,
    room: RoomWindow | undefined,
    { boundsIn, load, script }: OverlayContent,
    onShown: (id: number) => void = () => {},
  ): Promise<number> {
    const view = windows.createView(
      toPageOptions(
        {
          transparent: true,
          isolation: true,
          systemModulesInFrames: true,
          bridge: bridgeScript('client-ui'),
        },
        studentAppConfig._getUserAgent(),
      ),
    );
    const { id, page } = view;
    // A toast has nothing to click, and must not catch clicks that are meant for what lies below it.
    if (this.kind === UITYPE.TOAST) view.setClickThrough(true);
    const placeView = () => view.setBounds(boundsIn(window.getContentSize()));
    placeView();
    this.hub.create(room, view, this.kind);
    const unsubscribers = [...this.addClosingListeners(id, window, opener), window.on('resize', placeView)];
    this.overlays.set(id, { view, opener, unsubscribers });
    page.on('process-gone', () => this.close(id));
    try {
      view.stayOnTop();
      window.addView(view);
      await load(page);
      const whenDrawn = page.executeJavaScript(script);
      await Promise.race([whenDrawn, delay(MAX_DRAWING_MS, undefined, { ref: false })]);
      onShown(id);
      return id;
    } catch (error) {
      const isReplaced = !this.close(id, error as Error) && this.kind === UITYPE.TOAST;
      // The next toast has come before this one could be read: that is no failure.
      if (isReplaced) return id;
      throw error;
    }
  }

  private addClosingListeners(id: number, window: Window, opener: Page): Unsubscribe[] {
    const close = () => void this.close(id);
    const unsubscribers: Unsubscribe[] = [window.on('closed', close)];
    // A dialog closes when the page that asked for it has gone, because nobody else handles its buttons. A toast
    // stays a little longer, so that it can be read. When its window is shown again, its message is out of date.
    if (this.kind === UITYPE.DIALOG) {
      const endings = ['did-navigate', 'process-gone', 'destroyed'] as const;
      unsubscribers.push(...endings.map(ending => opener.on(ending, close)));
    } else {
      unsubscribers.push(opener.on('destroyed', () => setTimeout(close, ORPHANED_TOAST_MS)));
      unsubscribers.push(window.on('hide', close));
    }
    return unsubscribers;
  }

  /** Returns false if there is no such overlay. */
  close(id: number, error?: Error): boolean {
    const overlay = this.overlays.get(id);
    if (!overlay) return false;
    this.overlays.delete(id);
    this.hub.destroy(id, error);
    for (const unsubscribe of overlay.unsubscribers) unsubscribe();
    overlay.view.destroy();
    return true;
  }

  closeAll(): void {
    for (const id of [...this.overlays.keys()]) this.close(id);
  }
}
