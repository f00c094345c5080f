import { scriptOf } from '../tools/script-of';

/** The message that a page will be removed. The host page sends it in browsers that don't tell the page themselves. */
export const REMOVAL = 'velmoraRemoval';

/**
 * Runs in every frame. Pages save what the student has done at "unload", which browsers after version 156 no longer fire.
 * So this script fires it itself, with every browser, after the page's listeners for "pagehide".
 */
export const FIRE_UNLOAD = scriptOf(fireUnload, REMOVAL);

function fireUnload(removal: string): void {
  /** Listeners get this type in the browser, which refuses them for "unload", or would call them a second time. */
  const TYPE = 'velmoraUnload';
  const { dispatchEvent } = window;
  const { addEventListener: add, removeEventListener: remove } = EventTarget.prototype;

  let handler: unknown = null;
  /** Takes the handler out of `<body onunload="...">`. The browser compiles it for an event that never comes. */
  const takeAttribute = () => {
    const { body } = document;
    const code = body?.getAttribute('onunload') ?? null;
    if (code === null) return;
    body.removeAttribute('onunload');
    body.setAttribute('onlanguagechange', code);
    handler = window.onlanguagechange;
    body.removeAttribute('onlanguagechange');
  };
  const property = {
    configurable: true,
    enumerable: true,
    get() {
      takeAttribute();
      return handler;
    },
    set(value: unknown) {
      takeAttribute();
      handler = typeof value === 'function' ? value : null;
    },
  };
  for (const owner of [window, HTMLBodyElement.prototype, HTMLFrameSetElement.prototype])
    Object.defineProperty(owner, 'onunload', property);

  const callHandler = (event: Event) => {
    if (typeof handler === 'function') handler.call(window, event);
  };
  /** While the browser calls the listeners for "pagehide", it would leave out one that is moved. */
  let isHiding = false;
  addEventListener('pagehide', () => (isHiding = true), true);
  let isRemoved = false;
  const fire = ({ isTrusted }: Event) => {
    isHiding = false;
    if (!isTrusted && !isRemoved) return;
    takeAttribute();
    add.call(window, TYPE, callHandler, { once: true });
    dispatchEvent(Object.defineProperty(new Event(TYPE), 'type', { value: 'unload' }));
  };
  const fireLast = () => {
    if (isHiding) return;
    remove.call(window, 'pagehide', fire);
    add.call(window, 'pagehide', fire);
  };
  addEventListener('pagehide', fire);

  // Read before the port replaces it.
  const around = window.parent;
  const hearRemoval = (event: MessageEvent) => {
    if (event.data !== removal || event.source !== around) return;
    event.stopImmediatePropagation();
    for (let at = 0; at < window.length; at++) window[at]!.postMessage(removal, '*');
    isRemoved = true;
    dispatchEvent(new PageTransitionEvent('pagehide'));
  };
  addEventListener('message', hearRemoval, true);

  const rename = (change: typeof add) =>
    new Proxy(change, {
      apply(target, self, args) {
        const [type] = args;
        const isEnd = (type === 'unload' || type === 'pagehide') && (self ?? window) === window;
        Reflect.apply(target, self, isEnd && type === 'unload' ? [TYPE, ...args.slice(1)] : args);
        if (isEnd) fireLast();
      },
    });
  Object.assign(EventTarget.prototype, {
    addEventListener: rename(add),
    removeEventListener: rename(remove),
  });
}
