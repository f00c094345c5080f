import { setTimeout as delay } from 'node:timers/promises';
import { studentAppConfig } from '../../config';
import { windows } from '../../shell';
import type { MessageEvent, Page, Rectangle, Size, Unsubscribe, View, Window } from '../../shell/types';
import { bridgeScript, pageOptions } from '../bridge-scripts';
import { type OverlayHub, type OverlayKind, overlayHub, type RoomWindow, UITYPE } from './overlay-hub';

/**
 * Milliseconds. A page that hasn't drawn by then counts as shown. Otherwise a toast would never begin to count its
 * time, and stay for good.
 */
const LONGEST_DRAWING = 5000;

/** Milliseconds for which a toast stays after the page that asked for it has closed. */
const LAST_READING = 2000;

/** The asking page and where it is shown. */
export type OverlayRequest = Pick<MessageEvent, 'page' | 'window'>;

interface Overlay {
  view: View;
  /** The page that asked for it. */
  asker: Page;
  /** Remove the listeners that close the overlay or change its place. */
  watches: Unsubscribe[];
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
    { page: asker }: OverlayRequest,
    window: Window,
    room: RoomWindow | undefined,
    { boundsIn, load, script }: OverlayContent,
    onShown: (id: number) => void = () => {},
  ): Promise<number> {
    const view = windows.createView(
      pageOptions(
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
    const place = () => view.setBounds(boundsIn(window.getContentSize()));
    place();
    this.hub.create(room, view, this.kind);
    const watches = [...this.watch(id, window, asker), window.on('resize', place)];
    this.overlays.set(id, { view, asker, watches });
    page.on('process-gone', () => this.close(id));
    try {
      view.stayOnTop();
      window.addView(view);
      await load(page);
      const shown = page.executeJavaScript(script);
      await Promise.race([shown, delay(LONGEST_DRAWING, undefined, { ref: false })]);
      onShown(id);
      return id;
    } catch (error) {
      const isReplaced = !this.close(id, error as Error) && this.kind === UITYPE.TOAST;
      // The next toast has come before this one could be read: that is no failure.
      if (isReplaced) return id;
      throw error;
    }
  }

  private watch(id: number, window: Window, asker: Page): Unsubscribe[] {
    const close = () => void this.close(id);
    const watches: Unsubscribe[] = [window.on('closed', close)];
    // A dialog closes when the page that asked for it has gone, because nobody else handles its buttons. A toast
    // stays a little longer, so that it can be read. When its window is shown again, its message is out of date.
    if (this.kind === UITYPE.DIALOG) {
      const endings = ['did-navigate', 'process-gone', 'destroyed'] as const;
      watches.push(...endings.map(ending => asker.on(ending, close)));
    } else {
      watches.push(asker.on('destroyed', () => setTimeout(close, LAST_READING)));
      watches.push(window.on('hide', close));
    }
    return watches;
  }

  /** Returns whether there was one. */
  close(id: number, error?: Error): boolean {
    const overlay = this.overlays.get(id);
    if (!overlay) return false;
    this.overlays.delete(id);
    this.hub.destroy(id, error);
    for (const stop of overlay.watches) stop();
    overlay.view.destroy();
    return true;
  }

  closeAll(): void {
    for (const id of [...this.overlays.keys()]) this.close(id);
  }
}
