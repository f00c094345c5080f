/** Dialogs and toasts that the client itself draws over a window: they tell which button was clicked. */
import { port } from '../../shell/page';
import { IpcRenderUIDialogEvent } from '../../vocabulary/channels';
import type { dialogMessages } from '../../vocabulary/contracts/overlays';
import { toTypedPort } from '../page/typed-port';

const { send } = toTypedPort<typeof dialogMessages>(port);

const UIChannel = Object.freeze({
  dialogEvents: IpcRenderUIDialogEvent,
  dialogEvent: (button: IpcRenderUIDialogEvent) => send('renderUIDialogEvent', button),
});

Object.defineProperty(globalThis, 'UIChannel', { value: UIChannel, enumerable: true });
