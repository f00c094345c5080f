import { scriptOf } from '../tools/script-of';
import { findRootPage } from './root-page';

/** The message that has a page leave full screen. Its nested frames send it, and the host page. */
export const LEAVE_FULL_SCREEN_MESSAGE = 'velmoraLeaveScreen';

/**
 * Runs in every frame. Nested frames use the browser's own full screen. The browser can't take an app's window out of
 * that, and leaves Esc to the frame, so the page around it is told to leave.
 */
export const FULL_SCREEN_EXITS_SCRIPT = scriptOf(addExits, findRootPage, LEAVE_FULL_SCREEN_MESSAGE);

function addExits(findRoot: typeof findRootPage, leaveFullScreenMessage: string): void {
  const root = findRoot();
  // `followFullScreen` hears this message.
  const leave = () => root.postMessage(leaveFullScreenMessage, '*');

  // The browser's own video controls keep clicks and keys to themselves, and can't take an app's window out of full screen.
  // So in full screen their button moves to the top right corner, and `onButtonClick` takes the clicks there. The film loses
  // the focus, so that Esc reaches the page.
  /** Pixels. */
  const BUTTON_SIZE = 64;
  const makeButtonSheet = () => {
    const sheet = new CSSStyleSheet();
    // Names the mark of `followFullScreen`, which would else extend this rule to films that fill the screen in its way.
    sheet.replaceSync(`video:fullscreen:not([fills-screen])::-webkit-media-controls-fullscreen-button {
      position: fixed; top: 0; right: 0; width: ${BUTTON_SIZE}px; height: ${BUTTON_SIZE}px; pointer-events: none;
    }`);
    return sheet;
  };
  /** Made for the first film. A sheet belongs to one document, and this script may begin in the one before. */
  let buttonSheet: CSSStyleSheet | undefined;
  const filmOf = (event: Event) => {
    const element = event.target === window ? document.activeElement : event.composedPath()[0];
    return element instanceof HTMLVideoElement && element.matches('[controls]:fullscreen') ? element : null;
  };
  const placeButton = (event: Event) => {
    const film = filmOf(event);
    if (!film) return;
    buttonSheet ??= makeButtonSheet();
    const styleRoot = film.getRootNode() as Document | ShadowRoot;
    if (!styleRoot.adoptedStyleSheets.includes(buttonSheet)) styleRoot.adoptedStyleSheets.push(buttonSheet);
    film.blur();
  };
  const onButtonClick = (event: MouseEvent) => {
    const isOnButton = event.clientX > innerWidth - BUTTON_SIZE && event.clientY < BUTTON_SIZE;
    if (!isOnButton || !filmOf(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    leave();
  };
  addEventListener('fullscreenchange', placeButton, true);
  addEventListener('focus', event => filmOf(event)?.blur(), true);
  addEventListener('click', onButtonClick, true);

  const isScreenFilled = () => {
    try {
      return root.document.fullscreenElement !== null;
    } catch {
      // The page around is of another site.
      return document.fullscreenElement !== null;
    }
  };
  let isEscapeUsed = false;
  // Runs before the page's own listeners, so no page can keep the student in full screen. As in a browser, the page doesn't
  // hear the key then: a slide show would go on to its overview.
  const onEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    if (event.type === 'keydown') {
      isEscapeUsed = isScreenFilled();
      leave();
    }
    if (!isEscapeUsed) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener('keydown', onEscape, true);
  addEventListener('keyup', onEscape, true);
  if (root === window) return;

  const exitFullscreen = () =>
    new Promise<void>(done => {
      if (!document.fullscreenElement) return done();
      addEventListener('fullscreenchange', () => done(), { once: true });
      leave();
    });
  Object.assign(Document.prototype, {
    exitFullscreen,
    webkitExitFullscreen: exitFullscreen,
    webkitCancelFullScreen: exitFullscreen,
  });
}

/**
 * Replaces the browser's full screen, which would show a notice with the page's address. Instead the element fills
 * its view, and `report` has the shell enlarge view and window to the whole screen, as for a class. Runs in the page:
 * uses nothing from this module but types.
 */
export function followFullScreen(
  leaveFullScreenMessage: string,
  report: (isFullScreen: boolean) => void,
): void {
  const MARK = 'fills-screen';
  /** How the element looks then, as by the browser's own rules. */
  const fillingStyle = new CSSStyleSheet();
  fillingStyle.replaceSync(`
    [${MARK}]:not(:root, body) {
      position: fixed !important; inset: 0 !important; margin: 0 !important; box-sizing: border-box !important;
      width: 100% !important; height: 100% !important; min-width: 0 !important; min-height: 0 !important;
      max-width: none !important; max-height: none !important; transform: none !important;
    }
    :where([${MARK}]) { border: 0; padding: 0; color: inherit; background: none; overflow: visible; object-fit: contain; }
    [${MARK}]::backdrop { background: black; }`);
  /** The window has its new size by then. A window that already fills the screen keeps its size. */
  const RESIZE_LIMIT_MS = 300;

  let fillingElement: Element | null = null;
  let isPopover = false;
  /** The event of the function that the page has called. Many pages listen to both, and must not hear of a change twice. */
  let changeEventName = 'fullscreenchange';
  const readBrowsersFullScreenElement = Object.getOwnPropertyDescriptor(
    Document.prototype,
    'fullscreenElement',
  )!.get!;
  const exitBrowsersFullScreen = Document.prototype.exitFullscreen;
  // Taken before the page can replace them.
  const { requestAnimationFrame: atNextFrame } = window;
  const readActivation = Object.getOwnPropertyDescriptor(UserActivation.prototype, 'isActive')!.get!;
  const hasUserActivation = readActivation.bind(navigator.userActivation);

  /** What a page has written for ":fullscreen" holds for the element, too. */
  const extendRules = (rules: CSSRuleList) => {
    for (const rule of rules) {
      if (rule instanceof CSSStyleRule && !rule.selectorText.includes(MARK)) {
        const extendedSelector = rule.selectorText.replace(
          /:(fullscreen|-webkit-full-screen)\b/g,
          `:is($&, [${MARK}])`,
        );
        if (extendedSelector !== rule.selectorText) rule.selectorText = extendedSelector;
      }
      if ('cssRules' in rule) extendRules(rule.cssRules as CSSRuleList);
    }
  };
  const extendStyles = () => {
    for (const sheet of [...document.styleSheets, ...document.adoptedStyleSheets]) {
      try {
        extendRules(sheet.cssRules);
      } catch {
        // Another site's style sheet can't be read.
      }
    }
  };

  const fillViewWith = (element: Element) => {
    extendStyles();
    const root = element.getRootNode() as Document | ShadowRoot;
    if (!root.adoptedStyleSheets.includes(fillingStyle)) root.adoptedStyleSheets.push(fillingStyle);
    element.setAttribute(MARK, '');
    const isPage = element === document.documentElement || element === document.body;
    isPopover = !isPage && element instanceof HTMLElement && !element.popover;
    if (!isPopover) return;
    // Only a popover lies above all other elements, whatever elements it is nested in.
    (element as HTMLElement).popover = 'manual';
    (element as HTMLElement).showPopover();
  };
  const stopFilling = (element: Element) => {
    element.removeAttribute(MARK);
    if (isPopover) element.removeAttribute('popover');
  };
  const observer = new MutationObserver(() => fillingElement?.isConnected || void setFillingElement(null));

  const setFillingElement = async (nextElement: Element | null) => {
    const formerElement = fillingElement;
    if (formerElement === nextElement) return;
    observer.disconnect();
    if (formerElement) stopFilling(formerElement);
    fillingElement = nextElement;
    if (nextElement) {
      fillViewWith(nextElement);
      observer.observe(document, { childList: true, subtree: true });
    }
    if (!formerElement !== !nextElement) {
      const { innerWidth: widthBefore } = window;
      const isResized = () => (nextElement ? innerWidth >= screen.availWidth : innerWidth !== widthBefore);
      report(nextElement !== null);
      const deadline = performance.now() + RESIZE_LIMIT_MS;
      while (!isResized() && performance.now() < deadline)
        await new Promise(resolve => setTimeout(resolve, 20));
    }
    const changedElement = nextElement ?? formerElement!;
    const target = changedElement.isConnected ? changedElement : document;
    target.dispatchEvent(new Event(changeEventName, { bubbles: true, composed: true }));
  };

  const requestFullscreenWith = (eventName: string) =>
    async function requestFullscreen(this: Element): Promise<void> {
      if (this.isConnected && (fillingElement || hasUserActivation())) {
        changeEventName = eventName;
        return setFillingElement(this);
      }
      this.dispatchEvent(new Event('fullscreenerror', { bubbles: true, composed: true }));
      throw new TypeError('Permissions check failed');
    };
  const webkitRequest = requestFullscreenWith('webkitfullscreenchange');
  function exitFullscreen(): Promise<void> {
    if (fillingElement) return setFillingElement(null);
    // The browser doesn't take an app's window out of full screen: the shell does.
    report(false);
    return exitBrowsersFullScreen.call(document);
  }
  Object.assign(Element.prototype, {
    requestFullscreen: requestFullscreenWith('fullscreenchange'),
    webkitRequestFullscreen: webkitRequest,
    webkitRequestFullScreen: webkitRequest,
  });
  Object.assign(Document.prototype, {
    exitFullscreen,
    webkitExitFullscreen: exitFullscreen,
    webkitCancelFullScreen: exitFullscreen,
  });
  const elementProperty = {
    configurable: true,
    get: () => fillingElement ?? readBrowsersFullScreenElement.call(document),
  };
  for (const name of ['fullscreenElement', 'webkitFullscreenElement', 'webkitCurrentFullScreenElement'])
    Object.defineProperty(Document.prototype, name, elementProperty);
  Object.defineProperty(Document.prototype, 'webkitIsFullScreen', {
    configurable: true,
    get: () => elementProperty.get() !== null,
  });

  // The button in the browser's own video controls, and nested frames, use the browser's full screen after all.
  addEventListener(
    'fullscreenchange',
    ({ isTrusted }) => isTrusted && report(elementProperty.get() !== null),
  );
  // The browser reports full screen only when it draws the next frame. If `exitFullscreen` is called before that, full
  // screen never ends.
  const leave = () => atNextFrame(() => elementProperty.get() && void exitFullscreen());
  const onLeaveMessage = (event: MessageEvent) => {
    if (event.data !== leaveFullScreenMessage) return;
    event.stopImmediatePropagation();
    leave();
  };
  addEventListener('message', onLeaveMessage, true);
}
