import { scriptOf } from '../tools/script-of';

/** The message that a page will be removed. The host page sends it in browsers that don't tell the page themselves. */
export const REMOVAL_MESSAGE = 'velmoraRemoval';

/**
 * Runs in every frame. Pages save what the student has done at "unload", which browsers after version 156 no longer fire.
 * So this script fires it itself, with every browser, after the page's listeners for "pagehide".
 */
export const UNLOAD_SCRIPT = scriptOf(emulateUnload, REMOVAL_MESSAGE);

function emulateUnload(removalMessage: string): void {
  /** Listeners get this type in the browser, which refuses them for "unload", or would call them a second time. */
  const UNLOAD_TYPE = 'velmoraUnload';
  const { dispatchEvent } = window;
  const { addEventListener: addListener, removeEventListener: removeListener } = EventTarget.prototype;

  let handler: unknown = null;
  /** Takes the handler out of `<body onunload="...">`. The browser compiles it for an event that never comes. */
  const takeHandlerFromBody = () => {
    const { body } = document;
    const code = body?.getAttribute('onunload') ?? null;
    if (code === null) return;
    body.removeAttribute('onunload');
    body.setAttribute('onlanguagechange', code);
    handler = window.onlanguagechange;
    body.removeAttribute('onlanguagechange');
  };
  const unloadProperty = {
    configurable: true,
    enumerable: true,
    get() {
      takeHandlerFromBody();
      return handler;
    },
    set(value: unknown) {
      takeHandlerFromBody();
      handler = typeof value === 'function' ? value : null;
    },
  };
  for (const owner of [window, HTMLBodyElement.prototype, HTMLFrameSetElement.prototype])
    Object.defineProperty(owner, 'onunload', unloadProperty);

  const callHandler = (event: Event) => {
    if (typeof handler === 'function') handler.call(window, event);
  };
  /** While the browser calls the listeners for "pagehide", it would leave out one that is moved. */
  let isHiding = false;
  addEventListener('pagehide', () => (isHiding = true), true);
  let isRemoved = false;
  const fireUnloadEvent = ({ isTrusted }: Event) => {
    isHiding = false;
    if (!isTrusted && !isRemoved) return;
    takeHandlerFromBody();
    addListener.call(window, UNLOAD_TYPE, callHandler, { once: true });
    dispatchEvent(Object.defineProperty(new Event(UNLOAD_TYPE), 'type', { value: 'unload' }));
  };
  const moveListenerToEnd = () => {
    if (isHiding) return;
    removeListener.call(window, 'pagehide', fireUnloadEvent);
    addListener.call(window, 'pagehide', fireUnloadEvent);
  };
  addEventListener('pagehide', fireUnloadEvent);

  // Read before the port replaces it.
  const realParent = window.parent;
  const onRemoval = (event: MessageEvent) => {
    if (event.data !== removalMessage || event.source !== realParent) return;
    event.stopImmediatePropagation();
    for (let index = 0; index < window.length; index++) window[index]!.postMessage(removalMessage, '*');
    isRemoved = true;
    dispatchEvent(new PageTransitionEvent('pagehide'));
  };
  addEventListener('message', onRemoval, true);

  const wrapListenerMethod = (method: typeof addListener) =>
    new Proxy(method, {
      apply(target, self, args) {
        const [type] = args;
        const isEndOfPage = (type === 'unload' || type === 'pagehide') && (self ?? window) === window;
        Reflect.apply(
          target,
          self,
          isEndOfPage && type === 'unload' ? [UNLOAD_TYPE, ...args.slice(1)] : args,
        );
        if (isEndOfPage) moveListenerToEnd();
      },
    });
  Object.assign(EventTarget.prototype, {
    addEventListener: wrapListenerMethod(addListener),
    removeEventListener: wrapListenerMethod(removeListener),
  });
}
