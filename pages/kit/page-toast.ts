/** A short word over the whole page. Until it goes, the page below takes no clicks. */
import { createApp } from 'vue';
import PageToast from './PageToast.vue';

export interface PageToastOptions {
  msg?: string;
  /** "loading" has a ring turn beside the text. */
  icon?: string;
  /** Milliseconds. */
  duration?: number;
}

export function Toast({ msg = '', icon = '', duration = 1500 }: PageToastOptions): { remove(): void } {
  const element = document.createElement('div');
  const app = createApp(PageToast, { msg, isLoading: icon === 'loading' });
  app.mount(element);
  document.body.append(element);
  const remove = () => {
    clearTimeout(timer);
    if (element.isConnected) app.unmount();
    element.remove();
  };
  const timer = setTimeout(remove, duration);
  return { remove };
}
