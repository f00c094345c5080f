/** Dialogs and toasts, each mounted by itself. */
import { type Component, h, ref } from 'vue';
import { mountAsOwnApp } from '../../kit/mount-as-own-app';
import { RoomLogger } from '../../room/kernel/logger';
import { type DialogSettings, type OpenDialog, OpenDialogs } from '../../room/overlays/open-dialogs';
import OverlayDialog from './OverlayDialog.vue';
import OverlayToast from './OverlayToast.vue';
import type { Notices } from './root';

const openCount = ref(0);

/** Returns a function that removes it. */
function mount(component: Component, settings: object): () => void {
  openCount.value++;
  const onRemoved = () => void openCount.value--;
  return mountAsOwnApp(onClose => h(component, { settings, onClose }), { onClosed: onRemoved });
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
  get openCount() {
    return openCount.value;
  },
};
