/** Dialogs and toasts that the client itself draws over a window: they tell which button was clicked. */
import { port } from '../../shell/page';
import { IpcRenderUIChannel, IpcRenderUIDialogEvent } from '../../vocabulary/channels';

const UIChannel = Object.freeze({
  dialogEvents: IpcRenderUIDialogEvent,
  dialogEvent: (eventType: string) => port.send(IpcRenderUIChannel.UICallDialogEvent, eventType),
});

Object.defineProperty(globalThis, 'UIChannel', { value: UIChannel, enumerable: true });
