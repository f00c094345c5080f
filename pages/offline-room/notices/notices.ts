/** Toasts and dialogs of this page. Each stands in the page by itself until it has gone. */
import { type Component, createApp, h } from 'vue';
import PassingNotice from '../../kit/PassingNotice.vue';
import RoomQuestion, { type QuestionSkin } from '../../kit/RoomQuestion.vue';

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
  /** Decides itself when the dialog closes, by calling what it is given. */
  onClick?(close: () => void): unknown;
}
export interface DialogOptions {
  title?: string;
  msg?: string;
  left?: boolean;
  type?: number;
  confirmBtn?: DialogButton;
  closeBtn?: DialogButton;
  skin?: QuestionSkin;
}
interface Notice {
  close(): void;
}

function mount(place: Element, view: (close: () => void) => ReturnType<typeof h>): Notice {
  const own = place.appendChild(document.createElement('div'));
  own.style.setProperty('zoom', 'var(--zoom)');
  const close = () => {
    app.unmount();
    own.remove();
  };
  const app = createApp({ render: () => view(close) } satisfies Component);
  app.mount(own);
  return { close };
}

export function createToast(options: string | ToastOptions): Notice {
  const { el, text, msg = text, ...rest } = typeof options === 'string' ? { msg: options } : options;
  return mount(el ?? document.body, close => h(PassingNotice, { ...rest, msg, onGone: close }));
}

export function createDialog({ title = '提示', msg = '', ...options }: DialogOptions = {}): Notice {
  const answer = (button: DialogButton | undefined, close: () => void) =>
    button?.onClick ? button.onClick(close) : close();
  return mount(document.body, close =>
    h(
      RoomQuestion,
      {
        ...options,
        title,
        onConfirm: () => answer(options.confirmBtn, close),
        onClose: () => answer(options.closeBtn, close),
      },
      { default: () => msg },
    ),
  );
}
