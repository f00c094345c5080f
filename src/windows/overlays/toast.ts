import { renderProtocol } from '../../config';
import type { ToastOptions } from '../../vocabulary/contracts/overlays';
import { calculateToastBounds } from './overlay-bounds';
import { type RoomWindow, UITYPE } from './overlay-hub';
import { type OverlayRequest, OverlayViews } from './overlay-views';

const DURATION_MS = 2000;

/** Short messages over the window, one at a time. */
export class Toast {
  private readonly views = new OverlayViews(UITYPE.TOAST);

  /** Returns the toast's id once it is shown; nothing when the asking page is in no window. */
  async create(
    request: OverlayRequest,
    options: ToastOptions,
    room?: RoomWindow,
  ): Promise<number | undefined> {
    const { window } = request;
    if (!window) return undefined;
    this.views.closeAll();
    const { msg, loading, duration = DURATION_MS } = options;
    if (!msg && !loading) throw new Error('a toast needs a message');
    return this.views.open(
      request,
      window,
      room,
      {
        boundsIn: content => calculateToastBounds(content, options),
        load: page => page.loadURL(renderProtocol.toast),
        script: `runToast(${JSON.stringify(options)})`,
      },
      id => setTimeout(() => this.views.close(id), duration),
    );
  }

  destroy(_request: OverlayRequest, id: number): void {
    if (!this.views.close(id)) throw new Error(`there is no toast ${id}`);
  }
}

export const toast = new Toast();
