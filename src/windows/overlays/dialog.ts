import { renderProtocol } from '../../config';
import { serve } from '../../network/serve-channels';
import { messages } from '../../shell';
import type { PushTarget } from '../../vocabulary/contracts/channel';
import { type DialogOptions, type DialogPushes, dialogMessages } from '../../vocabulary/contracts/overlays';
import { calculateDialogBounds } from './overlay-bounds';
import { type RoomWindow, UITYPE } from './overlay-hub';
import { type OverlayRequest, OverlayViews } from './overlay-views';

export class Modal {
  private readonly views = new OverlayViews(UITYPE.DIALOG);
  private isServingClicks = false;

  /** Returns the dialog's id once it is shown; nothing when the asking page is in no window. */
  async create(
    request: OverlayRequest,
    options: DialogOptions,
    room?: RoomWindow,
  ): Promise<number | undefined> {
    const { window } = request;
    if (!window) return undefined;
    this.serveClicks();
    const { mask = true, type, skin } = options;
    return this.views.open(request, window, room, {
      boundsIn: content => calculateDialogBounds(content, mask, type),
      load: page => page.loadURL(skin ? renderProtocol.dialog : renderProtocol.dialogDefault),
      script: `runDialog(${JSON.stringify({ ...options, mask })})`,
    });
  }

  destroy(_request: OverlayRequest, id: number): void {
    if (!this.views.close(id)) throw new Error(`there is no dialog ${id}`);
  }

  private serveClicks(): void {
    if (this.isServingClicks) return;
    this.isServingClicks = true;
    // A click closes nothing: the page that asked for the dialog decides. It gets the button and the dialog's id.
    serve(messages, dialogMessages, {
      renderUIDialogEvent: ({ page }, button) => {
        const opener: PushTarget<DialogPushes> | undefined = this.views.find(page.id)?.opener;
        opener?.send('renderUIDialogOnClick', button, page.id);
      },
    });
  }
}

export const modal = new Modal();
