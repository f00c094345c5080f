/** The one lesson of this page, with all that its components share. Made while the page loads. */
import { Dacet } from '../room/kernel/dacet';
import { EV2ClientHandle } from './host';
import { createCommonData } from './lesson/common-data';
import { LayoutConfigReader } from './lesson/layout';
import { createDialog, createToast, type DialogOptions } from './notices/notices';
import { PageBus } from './page/bus';
import { LessonSkin } from './page/skin';
import { createStore } from './page/store';

export const CommonData = createCommonData(EV2ClientHandle.extInfo);
export const skin = new LessonSkin(CommonData);
export const layout = new LayoutConfigReader(CommonData.getUiConfig());
export const RoomStore = createStore();
export const RoomPageBus = new PageBus();
/** Whoever leaves the room goes through it: what is to be kept hangs on its hooks. */
export const _dacet = new Dacet(EV2ClientHandle);

/** The client draws the film in windows of its own below the page; else the page draws it. */
export const isDrawnByClient = CommonData.pc_video_render_d3d === 1;

export const $toast = createToast;
export const $dialog = (options: DialogOptions) => createDialog({ ...options, skin: skin.getDialogSkin() });

/** The way out of a room that can't go on. The dialog closes also where the client doesn't answer. */
export const exitButton = {
  text: '退出教室',
  onClick(close: () => void): void {
    _dacet.invokeMethod('exitClassRoom');
    close();
  },
};
