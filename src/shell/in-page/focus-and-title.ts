import type { PageNews } from './port-script';

/**
 * Reports when the page gets or loses the keyboard, and its title. Nested frames that get or lose it send
 * `keyboardMessage`. Runs in the page: uses nothing from this module but types.
 */
export function reportFocusAndTitle(keyboardMessage: string, report: (news: PageNews) => void): void {
  const onFocus = ({ target }: Event) => target === window && report({ is: 'focus', on: true });
  addEventListener('focus', onFocus, true);
  const onBlur = ({ target }: Event) => {
    // A nested frame that takes the focus leaves it in this page.
    if (target === window) setTimeout(() => document.hasFocus() || report({ is: 'focus', on: false }));
  };
  addEventListener('blur', onBlur, true);
  // The browser tells only a nested frame that it gets the keyboard from another page, or loses it to one.
  const onNestedFocus = (event: MessageEvent) => {
    if (event.data !== keyboardMessage) return;
    event.stopImmediatePropagation();
    report({ is: 'focus', on: document.hasFocus() });
  };
  addEventListener('message', onNestedFocus, true);

  let title = '';
  const reportNewTitle = () => {
    if (document.title === title) return;
    title = document.title;
    report({ is: 'title', title });
  };
  addEventListener('DOMContentLoaded', () => {
    // The browser itself obeys `autofocus` only when it draws the page.
    if (document.activeElement === document.body) document.querySelector<HTMLElement>('[autofocus]')?.focus();
    if (document.activeElement === document.body && !document.hasFocus()) report({ is: 'unfocused' });
    reportNewTitle();
    const observer = new MutationObserver(reportNewTitle);
    observer.observe(document.head ?? document, { childList: true, characterData: true, subtree: true });
  });
}
