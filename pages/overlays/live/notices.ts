/** Dialogs and toasts: each stands in the page by itself. */
import { type Component, createApp, ref } from 'vue';
import { RoomLogger } from '../../room/kernel/logger';
import { type DialogSettings, type OpenDialog, OpenDialogs } from '../../room/overlays/open-dialogs';
import OverlayDialog from './OverlayDialog.vue';
import OverlayToast from './OverlayToast.vue';
import type { Notices } from './root';

const open = ref(0);

/** Answers how to take it away. */
function mount(component: Component, settings: object): () => void {
  const place = document.body.appendChild(document.createElement('div'));
  const app = createApp(component, { settings, onClose: close });
  let isOpen = true;
  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    open.value--;
    app.unmount();
    place.remove();
  }
  app.mount(place);
  open.value++;
  return close;
}

const dialogs = new OpenDialogs(
  (kind, settings): OpenDialog => ({
    componentName: settings.componentName,
    close: mount(OverlayDialog, { ...settings, isImage: kind === 'image' }),
  }),
);

export const notices: Notices = {
  openDialog: params => void dialogs.openOverlayDialog(params as DialogSettings),
  closeDialogs: componentName => dialogs.closeOverlayDialog(componentName),
  openToast(params) {
    RoomLogger.info('pages', 'toast展示', JSON.stringify(params));
    mount(OverlayToast, typeof params === 'string' ? { msg: params } : { msg: params.text, ...params });
  },
  get open() {
    return open.value;
  },
};
