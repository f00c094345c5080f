/** Dialogs and toasts that the client draws over a window for one of its pages. */
import type { IpcRenderUIDialogEvent } from '../channels';
import { channelsFor } from './channel';

export interface DialogButton {
  /** HTML, as the other texts are. */
  text?: string;
}
/** What a page asks for; the dialog's own page gets every member. */
export interface DialogOptions {
  title?: string;
  msg?: string;
  /** One of `MODAL_TYPE`; the dialog with a picture has a close button in its corner. */
  type?: number;
  mask?: boolean;
  left?: boolean;
  confirmBtn?: DialogButton;
  closeBtn?: DialogButton;
  rightCloseBtn?: unknown;
  /** Colours. With them the client shows another dialog page, one that can be coloured. */
  skin?: DialogSkin;
}
/** Colours of the lesson's theme; an empty text leaves the client's own. */
export interface DialogSkin {
  positiveBtnColor?: string;
  positiveBtnPressedColor?: string;
  positiveBtnTextColor?: string;
  nativeBtnTextColor?: string;
}
export interface ToastOptions {
  msg?: string;
  loading?: boolean;
  /** Milliseconds. */
  duration?: number;
  /** Percentages such as "30%". */
  position?: { top?: string; left?: string };
}

const { request } = channelsFor('calling');

export const overlayRequests = {
  /** Takes the JSON text of `DialogOptions`. Returns the dialog's id, 0 for none. */
  UICallDialogCreate: request<(options: string) => number | undefined>(),
  UICallDialogDestroy: request<(id: number) => boolean>(),
  UICallToastCreate: request<(options: ToastOptions) => number | undefined>(),
  UICallToastDestroy: request<(id: number) => boolean>(),
};

/** From the dialog's own page. */
export const dialogMessages = {
  renderUIDialogEvent: channelsFor('managing').message<(button: IpcRenderUIDialogEvent) => void>(),
};

/** To the page that asked for the dialog. */
export interface DialogPushes {
  renderUIDialogOnClick(button: IpcRenderUIDialogEvent, dialogId: number): void;
}
