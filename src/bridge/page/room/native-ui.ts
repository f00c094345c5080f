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
const BUTTON_OPTIONS = {
  confirmBtnClick: 'confirmBtn',
  closeBtnClick: 'closeBtn',
  rightCloseBtnClick: 'rightCloseBtn',
} as const satisfies Record<IpcRenderUIDialogEvent, keyof PageDialogOptions>;
/** Only this type has a close button in its corner. */
const TYPE_WITH_CORNER_BUTTON = 2;

/** `EV2Client.clientUI`: toasts and dialogs that the client draws over the whole window. */
export function createNativeUi(
  port: Pick<TypedPort<typeof overlayRequests>, 'request'> & PushSource<DialogPushes>,
) {
  return {
    toast(options: string | ToastOptions): { close: Close } {
      const record = typeof options === 'string' ? { msg: options } : { ...options };
      return { close: createCloser(port.request('UICallToastCreate', record), 'UICallToastDestroy') };
    },

    dialog(options: PageDialogOptions): { close: Close } {
      const dialogIdRequest = port.request('UICallDialogCreate', JSON.stringify(options));
      const hide = createCloser(dialogIdRequest, 'UICallDialogDestroy');
      // All open dialogs hear every click. `clickedId` is that of the dialog whose button was clicked.
      const unsubscribe = port.on('renderUIDialogOnClick', async (clickEvent, clickedId) => {
        if (clickedId !== (await dialogIdRequest) || !hasButton(options, clickEvent)) return;
        const button = options[BUTTON_OPTIONS[clickEvent]];
        await (button?.onClick ? button.onClick(close) : close());
      });
      const close = () => {
        unsubscribe();
        hide();
      };
      options.mounted?.(close);
      return { close };
    },
  };

  /** Works once, also before the overlay has appeared. */
  function createCloser(
    overlayIdRequest: Promise<number | undefined>,
    channel: 'UICallToastDestroy' | 'UICallDialogDestroy',
  ): Close {
    overlayIdRequest.catch(error => console.error(channel, error));
    let isClosed = false;
    return () => {
      if (isClosed) return;
      isClosed = true;
      overlayIdRequest.then(id => (id ? port.request(channel, id) : false)).catch(() => {});
    };
  }
}

const hasButton = ({ type }: DialogOptions, clickEvent: IpcRenderUIDialogEvent) =>
  clickEvent !== IpcRenderUIDialogEvent.RightCloseBtnClick || type === TYPE_WITH_CORNER_BUTTON;
