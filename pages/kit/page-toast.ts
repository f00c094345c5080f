/** A short notice over the whole page, which takes no clicks until the notice has gone. */
import { h } from 'vue';
import { mountApart } from './mount-apart';
import PassingNotice from './PassingNotice.vue';

export interface PageToastOptions {
  msg?: string;
  /** "loading" shows that something is going on. */
  icon?: string;
  /** Milliseconds. */
  duration?: number;
}

const COVER = { position: 'fixed', inset: 0, zIndex: 9999 } as const;

export function Toast({ msg = '', icon = '', duration = 1500 }: PageToastOptions): { remove(): void } {
  const loading = icon === 'loading';
  const notice = (onGone: () => void) =>
    h('div', { style: COVER }, [h(PassingNotice, { msg, duration, loading, onGone })]);
  return { remove: mountApart(notice) };
}
