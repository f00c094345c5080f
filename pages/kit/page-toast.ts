/** A short word over the whole page. Until it goes, the page below takes no clicks. */
import { createApp, h } from 'vue';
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
  const element = document.body.appendChild(document.createElement('div'));
  const remove = () => {
    if (!element.isConnected) return;
    app.unmount();
    element.remove();
  };
  const notice = { msg, duration, loading: icon === 'loading', onGone: remove };
  const app = createApp({ render: () => h('div', { style: COVER }, [h(PassingNotice, notice)]) });
  app.mount(element);
  return { remove };
}
