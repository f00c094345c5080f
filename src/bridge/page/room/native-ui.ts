import { IpcRenderUIDialogEvent } from '../../../vocabulary/channels';
import type { PushSource } from '../../../vocabulary/contracts/channel';
import type {
  DialogButton,
  DialogOptions,
  DialogPushes,
  overlayRequests,
  ToastOptions,
} from '../../../vocabulary/contracts/overlays';
import type { TypedPort } from '../typed-port';

type Close = () => void;
interface ClickableButton extends DialogButton {
  onClick?(close: Close): unknown;
}
export interface PageDialogOptions extends DialogOptions {
  confirmBtn?: ClickableButton;
  closeBtn?: ClickableButton;
  rightCloseBtn?: ClickableButton;
  mounted?(close: Close): void;
}

/** The option that describes each button. If it is missing or null, the button is still there, and closes the dialog. */
const BUTTONS = {
  confirmBtnClick: 'confirmBtn',
  closeBtnClick: 'closeBtn',
  rightCloseBtnClick: 'rightCloseBtn',
} as const satisfies Record<IpcRenderUIDialogEvent, keyof PageDialogOptions>;
/** Only this type has a close button in its corner. */
const WITH_CORNER_BUTTON = 2;

/** `EV2Client.clientUI`: toasts and dialogs that the client draws over the whole window. */
export function createNativeUi(
  port: Pick<TypedPort<typeof overlayRequests>, 'request'> & PushSource<DialogPushes>,
) {
  return {
    toast(options: string | ToastOptions): { close: Close } {
      const record = typeof options === 'string' ? { msg: options } : { ...options };
      return { close: closing(port.request('UICallToastCreate', record), 'UICallToastDestroy') };
    },

    dialog(options: PageDialogOptions): { close: Close } {
      const opened = port.request('UICallDialogCreate', JSON.stringify(options));
      const hide = closing(opened, 'UICallDialogDestroy');
      // All open dialogs hear every click. `dialog` is the one whose button was clicked.
      const stop = port.on('renderUIDialogOnClick', async (clicked, dialog) => {
        if (dialog !== (await opened) || !hasButton(options, clicked)) return;
        const button = options[BUTTONS[clicked]];
        await (button?.onClick ? button.onClick(close) : close());
      });
      const close = () => {
        stop();
        hide();
      };
      options.mounted?.(close);
      return { close };
    },
  };

  /** Works once, also before the overlay has appeared. */
  function closing(
    opened: Promise<number | undefined>,
    channel: 'UICallToastDestroy' | 'UICallDialogDestroy',
  ): Close {
    opened.catch(error => console.error(channel, error));
    let isClosed = false;
    return () => {
      if (isClosed) return;
      isClosed = true;
      opened.then(id => (id ? port.request(channel, id) : false)).catch(() => {});
    };
  }
}

const hasButton = ({ type }: DialogOptions, clicked: IpcRenderUIDialogEvent) =>
  clicked !== IpcRenderUIDialogEvent.RightCloseBtnClick || type === WITH_CORNER_BUTTON;
