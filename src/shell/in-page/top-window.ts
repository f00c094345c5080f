import { FORM_MARK } from '../network/sent-form';
import { scriptOf } from '../tools/script-of';
import { linkOf, targetOf } from './links';
import { findRootPage } from './root-page';

/** The key of a message to the top window, on its way back to the frame that has sent it. */
export const TOP_KEY = 'velmoraTop';

/**
 * Runs in every frame. Pages expect `top` to be the page of their window or view, but it is the host page, and scripts
 * can't replace it. So what a frame sends to `top` is passed on to the page of its window or view: messages, forms and
 * new addresses.
 */
export const TOP_WINDOW_SCRIPT = scriptOf(
  redirectFromTop,
  findRootPage,
  linkOf,
  targetOf,
  TOP_KEY,
  FORM_MARK,
);

function redirectFromTop(
  findRoot: typeof findRootPage,
  findLink: typeof linkOf,
  findTarget: typeof targetOf,
  key: string,
  formMark: string,
): void {
  // Read before the port changes `parent`.
  const { top, parent } = window;
  // Taken before the page can change `origin`. Its value can still be that of a document before.
  const readOrigin = Object.getOwnPropertyDescriptor(window, 'origin')!.get!;
  const root = findRoot();

  /**
   * The host page returns each message to its sender, who passes it on. That way the engine itself tells the page who has
   * sent it. If the frame shows a page of another origin by now, that one must not speak for it.
   */
  const passOn = (event: MessageEvent) => {
    const returnedMessage = event.source === top && event.data?.[key];
    if (!returnedMessage) return;
    event.stopImmediatePropagation();
    if (returnedMessage.origin === readOrigin.call(window))
      root.postMessage(returnedMessage.message, '*', [...event.ports]);
  };
  addEventListener('message', passOn, true);

  const isForRoot = (attribute: string | null) => {
    const target = findTarget(attribute);
    return /^_top$/i.test(target) || (/^_parent$/i.test(target) && (root === window || root === parent));
  };
  /** Changes an attribute until the browser has read it. */
  const setBriefly = (element: Element, name: string, value: string) => {
    const previousValue = element.getAttribute(name);
    element.setAttribute(name, value);
    setTimeout(() =>
      previousValue === null ? element.removeAttribute(name) : element.setAttribute(name, previousValue),
    );
  };

  /** Marks a form for the top window, so that the shell can send its fields. The engine would navigate without them. */
  const prepareForm = (form: HTMLFormElement, button: HTMLElement | null = null) => {
    const readSetting = (name: string) => button?.getAttribute(`form${name}`) || form.getAttribute(name);
    if (!isForRoot(readSetting('target'))) return;
    // What a button says counts more than what its form says.
    const [sender, prefix] = button ? [button, 'form'] : [form, ''];
    const isPost = /^post$/i.test(readSetting('method') ?? '');
    setBriefly(sender, `${prefix}target`, isPost || root === window ? '_self' : '_top');
    if (!isPost || root === window) return;
    const address = new URL(readSetting('action') || location.href, document.baseURI);
    address.hash = formMark;
    setBriefly(sender, `${prefix}action`, address.href);
  };
  // The page's own listeners run first, since they may change the form. Some of them stop the event.
  let lastPreparedEvent: SubmitEvent | undefined;
  const prepareOnce = (event: SubmitEvent) => {
    if (event.defaultPrevented || event === lastPreparedEvent) return;
    lastPreparedEvent = event;
    prepareForm(event.target as HTMLFormElement, event.submitter);
  };
  const prepareBeforeStop = (event: SubmitEvent) => {
    for (const name of ['stopPropagation', 'stopImmediatePropagation'] as const) {
      const stop = event[name];
      event[name] = () => {
        prepareOnce(event);
        stop.call(event);
      };
    }
  };
  addEventListener('submit', prepareBeforeStop, true);
  addEventListener('submit', prepareOnce);
  const { submit } = HTMLFormElement.prototype;
  HTMLFormElement.prototype.submit = function () {
    prepareForm(this);
    submit.call(this);
  };

  const prepareLink = (event: MouseEvent) => {
    const link = findLink(event);
    if (!link || !isForRoot(link.getAttribute('target'))) return;
    // The host page runs no scripts of others.
    const isScript = /^\s*javascript:/i.test(link.getAttribute('href') ?? '');
    if (isScript && root === window) setBriefly(link, 'target', '_self');
    // The engine lets frames navigate the top window, but not the page around them.
    if (!isScript && root === parent) setBriefly(link, 'target', '_top');
  };
  addEventListener('click', prepareLink, true);

  if (root === window) return;
  const { open } = window;
  window.open = (url, target, ...rest) =>
    open.call(window, url, target && isForRoot(target) ? '_top' : target, ...rest);
}
