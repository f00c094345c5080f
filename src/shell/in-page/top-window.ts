import { FORM_MARK } from '../network/sent-form';
import { scriptOf } from '../tools/script-of';
import { pageAround } from './page-around';

/** The key of a message to the top window, on its way back to the frame that has sent it. */
export const TOP_KEY = 'velmoraTop';

/**
 * Runs in every frame. Pages expect `top` to be the page of their window or view, but it is the host page, and scripts
 * can't replace it. So what a frame sends to `top` is passed on to the page of its window or view: messages, forms and
 * new addresses.
 */
export const REPLACE_TOP = scriptOf(replaceTop, pageAround, TOP_KEY, FORM_MARK);

function replaceTop(findRoot: typeof pageAround, key: string, mark: string): void {
  // Read before the port changes `parent`.
  const { top, parent } = window;
  // Taken before the page can change `origin`. Its value may still be that of the page around, if that has reached into this
  // frame before the frame's own page was there.
  const originNow = Object.getOwnPropertyDescriptor(window, 'origin')!.get!;
  const root = findRoot();

  /**
   * The host page returns each message to its sender, who passes it on. That way the engine itself tells the page who has
   * sent it. If the frame shows a page of another origin by now, that one must not speak for it.
   */
  const passOn = (event: MessageEvent) => {
    const returned = event.source === top && event.data?.[key];
    if (!returned) return;
    event.stopImmediatePropagation();
    if (returned.origin === originNow.call(window)) root.postMessage(returned.message, '*', [...event.ports]);
  };
  addEventListener('message', passOn, true);

  const targetOf = (named: string | null) =>
    named || document.querySelector('base[target]')?.getAttribute('target') || '';
  const isForRoot = (named: string | null) => {
    const target = targetOf(named);
    return /^_top$/i.test(target) || (/^_parent$/i.test(target) && (root === window || root === parent));
  };
  /** Changes an attribute until the browser has read it. */
  const lend = (element: Element, name: string, value: string) => {
    const before = element.getAttribute(name);
    element.setAttribute(name, value);
    setTimeout(() => (before === null ? element.removeAttribute(name) : element.setAttribute(name, before)));
  };

  /** Marks a form for the top window, so that the shell can send its fields. The engine would navigate without them. */
  const keepFields = (form: HTMLFormElement, button: HTMLElement | null = null) => {
    const read = (name: string) => button?.getAttribute(`form${name}`) || form.getAttribute(name);
    if (!isForRoot(read('target'))) return;
    // What a button says counts more than what its form says.
    const [sender, prefix] = button ? [button, 'form'] : [form, ''];
    const isPost = /^post$/i.test(read('method') ?? '');
    lend(sender, `${prefix}target`, isPost || root === window ? '_self' : '_top');
    if (!isPost || root === window) return;
    const address = new URL(read('action') || location.href, document.baseURI);
    address.hash = mark;
    lend(sender, `${prefix}action`, address.href);
  };
  // The page's own listeners run first, since they may change the form. Some of them stop the event.
  let sent: SubmitEvent | undefined;
  const send = (event: SubmitEvent) => {
    if (event.defaultPrevented || event === sent) return;
    sent = event;
    keepFields(event.target as HTMLFormElement, event.submitter);
  };
  const watch = (event: SubmitEvent) => {
    for (const name of ['stopPropagation', 'stopImmediatePropagation'] as const) {
      const stop = event[name];
      event[name] = () => {
        send(event);
        stop.call(event);
      };
    }
  };
  addEventListener('submit', watch, true);
  addEventListener('submit', send);
  const { submit } = HTMLFormElement.prototype;
  HTMLFormElement.prototype.submit = function () {
    keepFields(this);
    submit.call(this);
  };

  const linkOf = (event: Event) =>
    event.composedPath().find(one => one instanceof Element && one.matches('a, area')) as Element | undefined;
  const follow = (event: MouseEvent) => {
    const link = linkOf(event);
    if (!link || !isForRoot(link.getAttribute('target'))) return;
    // The host page runs no scripts of others.
    const isScript = /^\s*javascript:/i.test(link.getAttribute('href') ?? '');
    if (isScript && root === window) lend(link, 'target', '_self');
    // The engine lets frames navigate the top window, but not the page around them.
    if (!isScript && root === parent) lend(link, 'target', '_top');
  };
  addEventListener('click', follow, true);

  if (root === window) return;
  /**
   * The window whose page contains the frame of this name, else this one. The engine lets no frame navigate the one beside it,
   * as a menu does, but the page around them may do so.
   */
  const ownerOf = (name: string): Window => {
    const hasFrame = ({ document: page }: Window) =>
      [...page.querySelectorAll('frame, iframe')].some(one => one.getAttribute('name') === name);
    let owner: Window = window;
    try {
      while (!hasFrame(owner)) {
        if (owner === root) return window;
        owner = owner === window ? parent : owner.parent;
      }
      return owner;
    } catch {
      // The next page around is of another site.
      return window;
    }
  };
  const { open } = window;
  window.open = (url, target, ...rest) => {
    const owner = target ? ownerOf(target) : window;
    if (owner !== window) return owner.open(url, target, ...rest);
    return open.call(window, url, target && isForRoot(target) ? '_top' : target, ...rest);
  };
  /** The engine lets a frame navigate the top window, but no other page around it. The next page around may do so. */
  const leadParent = (url: string) => {
    if (root === parent) {
      top!.location.href = url;
      return;
    }
    const { name } = parent;
    parent.name = key;
    parent.parent.open(url, key);
    parent.name = name;
  };
  const openElsewhere = (event: MouseEvent) => {
    const link = linkOf(event);
    if (event.defaultPrevented || !link?.matches('[href]:not([download])')) return;
    const target = targetOf(link.getAttribute('target'));
    const isForParent = /^_parent$/i.test(target) && root !== parent;
    if (!isForParent && (!target || ownerOf(target) === window)) return;
    // That of a link in a drawing (SVG) is no text.
    const { href } = new URL(link.getAttribute('href')!, document.baseURI);
    event.preventDefault();
    if (isForParent) leadParent(href);
    else window.open(href, target);
  };
  addEventListener('click', openElsewhere);

  /**
   * Whether a script may have meant a frame beside this one, or beside one around it, which the engine refuses in the same
   * words. Pages of another site don't see those frames, and seldom mean them.
   */
  const isAmongNamed = () => {
    try {
      let one: Window = window;
      while (one !== root) {
        const around = one === window ? parent : one.parent;
        const named = around.document.querySelectorAll('frame[name], iframe[name]').length;
        if (named > (one.name ? 1 : 0)) return true;
        one = around;
      }
    } catch {
      // The next page around is of another site.
    }
    return false;
  };
  /** The engine's own words. Any other error may repeat a text from outside. */
  const refusal =
    /^[^:]*: The current window does not have permission to navigate the target frame to '(.*)'\.$/s;
  const lead = (error: unknown) => {
    // Not `instanceof`: the error may come from the page around, which has a class of its own. One that has come by a
    // message has no stack.
    const isRefusal =
      Object.prototype.toString.call(error) === '[object DOMException]' && Boolean((error as Error).stack);
    const [, address] = (isRefusal && refusal.exec((error as DOMException).message)) || [];
    if (address !== undefined && !isAmongNamed()) leadParent(address);
  };
  addEventListener('error', ({ error }) => lead(error));
  addEventListener('unhandledrejection', ({ reason }) => lead(reason));
}
