/** Toasts and dialogs of this page. Each is mounted by itself, until it closes. */
import { h, type VNode } from 'vue';
import type { DialogSkin } from '../../../src/vocabulary/contracts/overlays';
import { mountAsOwnApp } from '../../kit/mount-as-own-app';
import PassingNotice from '../../kit/PassingNotice.vue';
import RoomQuestion from '../../kit/RoomQuestion.vue';

export interface ToastOptions {
  msg?: string;
  /** Stands for `msg` where that is missing. */
  text?: string;
  duration?: number;
  loading?: boolean;
  position?: { left?: unknown; top?: unknown };
  /** Receives the toast instead of the page. */
  el?: Element;
}
interface DialogButton {
  text: string;
  /** Replaces closing the dialog: it stays open until `close` is called. */
  onClick?(close: () => void): unknown;
}
export interface DialogOptions {
  title?: string;
  msg?: string;
  left?: boolean;
  type?: number;
  confirmBtn?: DialogButton;
  closeBtn?: DialogButton;
  skin?: DialogSkin;
}
interface Notice {
  readonly isOpen: boolean;
  close(): void;
}

/** Makes a notice grow with the window, see `growWithWindow`. */
const zoom = 'var(--zoom)';

export function createToast(options: string | ToastOptions): Notice {
  const { el, text, msg = text, ...rest } = typeof options === 'string' ? { msg: options } : options;
  const renderNotice = (close: () => void) =>
    h(PassingNotice, { ...rest, msg, onGone: close, style: { zoom } });
  return mountNotice(renderNotice, el);
}

export function createDialog({ title = '提示', msg = '', ...options }: DialogOptions = {}): Notice {
  const press = (button: DialogButton | undefined, close: () => void) =>
    button?.onClick ? button.onClick(close) : close();
  const renderNotice = (close: () => void) =>
    h(
      RoomQuestion,
      {
        ...options,
        title,
        style: { zoom },
        onConfirm: () => press(options.confirmBtn, close),
        onClose: () => press(options.closeBtn, close),
      },
      { default: () => msg },
    );
  return mountNotice(renderNotice);
}

function mountNotice(renderNotice: (close: () => void) => VNode, parent?: Element): Notice {
  let isOpen = true;
  const onClosed = () => {
    isOpen = false;
  };
  const close = mountAsOwnApp(renderNotice, { parent, onClosed });
  return {
    close,
    get isOpen() {
      return isOpen;
    },
  };
}
