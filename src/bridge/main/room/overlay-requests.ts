import type { overlayRequests } from '../../../vocabulary/contracts/overlays';
import { modal } from '../../../windows/overlays/dialog';
import { toast } from '../../../windows/overlays/toast';
import type { RoomCall, RoomHandlers } from './room-call';

/** Dialogs and toasts. The answer is the bare id, not wrapped in a record; 0 means that nothing is shown. */
export const overlayHandlers: RoomHandlers<typeof overlayRequests> = {
  UICallDialogCreate: (call, options) => {
    const dialogOptions = JSON.parse(options);
    return createOverlay(call, () => modal.create(call.event, dialogOptions, call.room ?? undefined));
  },
  UICallToastCreate: (call, options) =>
    createOverlay(call, () => toast.create(call.event, options, call.room ?? undefined)),
  UICallDialogDestroy: ({ event }, id) => tryToRun(() => modal.destroy(event, id)),
  UICallToastDestroy: ({ event }, id) => tryToRun(() => toast.destroy(event, id)),
};

async function createOverlay({ channel }: RoomCall, create: () => Promise<number | undefined>) {
  try {
    return await create();
  } catch (error) {
    console.error(`${channel} error:`, error);
    return 0;
  }
}

function tryToRun(work: () => void): boolean {
  try {
    work();
    return true;
  } catch {
    return false;
  }
}
