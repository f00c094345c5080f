/** A short notice over the whole page. Unless it is `passive`, the page takes no clicks until the notice has gone. */
import { h } from 'vue';
import { mountAsOwnApp } from './mount-as-own-app';
import PassingNotice from './PassingNotice.vue';

export interface PageToastOptions {
  msg?: string;
  /** "loading" shows that something is going on. */
  icon?: string;
  /** Milliseconds. */
  duration?: number;
  passive?: boolean;
}

const COVER_STYLE = { position: 'fixed', inset: 0, zIndex: 9999 } as const;

let lastToast = { remove() {} };

/** Takes the place of the notice before it, because both stand in the middle. */
export function Toast({ msg = '', icon = '', duration = 1500, passive }: PageToastOptions): typeof lastToast {
  const loading = icon === 'loading';
  const style = { ...COVER_STYLE, pointerEvents: passive ? 'none' : 'auto' } as const;
  const renderNotice = (onGone: () => void) =>
    h('div', { style }, [h(PassingNotice, { msg, duration, loading, onGone })]);
  lastToast.remove();
  lastToast = { remove: mountAsOwnApp(renderNotice) };
  return lastToast;
}
