/** A few words over the lesson, which fade by themselves. */
import { toPlainHtml } from '../../kit/plain-html';
import './widgets.css';

/** 1: over a live room, 2: over a recording, whose controls need more room. */
export type PlayerType = 1 | 2;

interface ToastOptions {
  /** May hold simple markup. */
  content: string;
  /** Has one toast, which is used again. */
  container?: Element | null;
  /** Milliseconds. */
  duration?: number;
  type?: PlayerType;
}

const TOAST_ID = 'liveToast';
const CLASS_NAMES: Record<PlayerType, string> = { 1: 'toast-live', 2: 'toast-playback' };
const timers = new WeakMap<Element, ReturnType<typeof setTimeout>>();
const fade = (element: Element) => element.classList.remove(...Object.values(CLASS_NAMES));

function createToast(container: Element): HTMLElement {
  const element = document.createElement('div');
  element.id = TOAST_ID;
  element.className = 'live-toast';
  element.setAttribute('role', 'status');
  // Not in the stylesheet: containers that let clicks through still take those on what they hold.
  element.style.pointerEvents = 'none';
  container.append(element);
  // Forces a layout, so that the toast has a state from which it can fade in.
  void element.offsetWidth;
  return element;
}

export const Toast = {
  show({ content, container, duration = 5000, type = 1 }: ToastOptions): void {
    const element =
      container?.querySelector(':scope > .live-toast') ?? createToast(container ?? document.body);
    element.innerHTML = toPlainHtml(content);
    fade(element);
    element.classList.add(CLASS_NAMES[type]);
    clearTimeout(timers.get(element));
    timers.set(element, setTimeout(fade, duration, element));
  },

  hide(): void {
    for (const element of document.querySelectorAll(`#${TOAST_ID}`)) fade(element);
  },
};
