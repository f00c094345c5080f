import { PRODUCT_NAME } from '../engine/product';
import { BROWSER_HABITS_SCRIPT } from '../in-page/browser-habits';
import { TYPING_KEY } from '../in-page/focus-guard';
import { LEAVE_FULL_SCREEN_MESSAGE } from '../in-page/full-screen';
import type { LastWord } from '../in-page/port-script';
import { TOP_KEY } from '../in-page/top-window';
import { REMOVAL_MESSAGE } from '../in-page/unload';
import { VISIBILITY_KEY } from '../in-page/visibility';
import type { FrameCalls } from '../pages/page';
import { scriptOf } from '../tools/script-of';
import type { Rectangle } from '../types';
import { keepKeyboardWithPage, makeFrameRemover, makeMessageLimit, makeTypingMark } from './host-page-parts';

/** How one page lies in its window. */
export interface Placement {
  /** Nothing: the page fills the window. */
  bounds: Rectangle | null;
  /** Higher ones lie above. */
  level: number;
  isVisible: boolean;
  isClickThrough: boolean;
  backgroundColor: string;
  zoomFactor: number;
}

/** What the host page reports; sizes in its own units. `screen` is the part of the screen that panels leave free. */
export type HostNews =
  | { is: 'changed'; innerSize: [width: number, height: number]; outerBounds: Rectangle; screen: Rectangle }
  | { is: 'focus'; on: boolean }
  /** The engine asks whether the window's own page may be left ("beforeunload"). */
  | { is: 'beforeunload' }
  /** `origin` is the sender's origin as the engine states it. */
  | { is: 'last-word'; word: LastWord; origin: string }
  /** The page, or a frame of this origin in it, sends so many messages that all windows wait. */
  | { is: 'too-many-messages'; pageId: number; origin: string };

/** The engine also says where a screen lies among the others. */
interface PlacedScreen extends Screen {
  availLeft: number;
  availTop: number;
}

/** What the shell calls in the host page. */
export interface HostCalls extends FrameCalls {
  /** From now on the page tells its news. */
  begin(titleEnd: string): void;
  /** Replaces the frame that stands ready, because it can't be used. */
  renewFrame(): void;
  /** Gives the page the frame that stands ready, and makes the next one ready. */
  add(pageId: number): void;
  place(pageId: number, placement: Placement): void;
  /** Takes the page out of sight; it lives on. */
  park(pageId: number): void;
  remove(pageId: number): void;
  /** Asks for the news "changed". */
  reportBounds(): void;
  /** Whether the window is one that its user can see. */
  setSeen(isSeen: boolean): void;
  setTitle(title: string): void;
  setIcon(url: string): void;
  setBackground(color: string): void;
  /** Resolves when the window keeps its picture, whatever its pages show, until `releasePicture`. */
  holdPicture(): Promise<void>;
  releasePicture(): void;
}

export const HOST_GLOBAL = 'shellHost';
export const HOST_BINDING = 'shellHostNews';
export const createBeginScript = (titleEnd: string): string => `${HOST_GLOBAL}.begin('${titleEnd}')`;

/** The page of a window: nothing but frames, one for the window's own page and one for each view over it. */
export const createHostPageHtml = (): string => `<!doctype html>
<meta charset="utf-8"><title>${PRODUCT_NAME}</title><link rel="icon" href="data:,">
<style>
html, body { margin: 0; height: 100%; overflow: hidden; user-select: none; }
/* Not "hidden": a page that focuses a field beyond the window's edge would scroll the whole window. */
#shown { position: fixed; inset: 0; overflow: clip; }
iframe { position: absolute; border: 0; color-scheme: light; }
#parked { display: none; }
::view-transition-group(*), ::view-transition-old(*), ::view-transition-new(*) { animation: none; }
</style>
<body><div id="shown"></div><div id="parked"></div>
<script>'use strict';
${BROWSER_HABITS_SCRIPT}
${scriptOf(runInHost, CONFIG, keepKeyboardWithPage, makeMessageLimit, makeTypingMark, makeFrameRemover)}</script>`;

/**
 * What frames may use. `geolocation` and `midi` are missing: the browser would ask the student in the name of the host page,
 * and its question would cover even the next page. So is `display-capture`: without any question, a page could record the
 * whole screen, with all that the family has open there.
 */
const ALLOWED_FEATURES = [
  'autoplay',
  'camera',
  'clipboard-read',
  'clipboard-write',
  'encrypted-media',
  'focus-without-user-activation',
  'fullscreen',
  'gamepad',
  'microphone',
  'picture-in-picture',
  'screen-wake-lock',
  'speaker-selection',
];
const ALLOW_ATTRIBUTE = ALLOWED_FEATURES.map(name => `${name} *`).join('; ');

/** Everything but new windows. `createHiddenFrameScript` saves the files that they would lead to. */
const SANDBOX_ATTRIBUTE = [
  'downloads',
  'forms',
  'modals',
  'orientation-lock',
  'pointer-lock',
  'presentation',
  'same-origin',
  'scripts',
  'storage-access-by-user-activation',
  'top-navigation',
]
  .map(name => `allow-${name}`)
  .join(' ');

const CONFIG = {
  globalName: HOST_GLOBAL,
  bindingName: HOST_BINDING,
  allow: ALLOW_ATTRIBUTE,
  sandbox: SANDBOX_ATTRIBUTE,
  visibilityKey: VISIBILITY_KEY,
  topKey: TOP_KEY,
  typingKey: TYPING_KEY,
  leaveFullScreenMessage: LEAVE_FULL_SCREEN_MESSAGE,
  removalMessage: REMOVAL_MESSAGE,
};

function runInHost(
  {
    globalName,
    bindingName,
    allow,
    sandbox,
    visibilityKey,
    topKey,
    typingKey,
    leaveFullScreenMessage,
    removalMessage,
  }: typeof CONFIG,
  keepKeyboard: typeof keepKeyboardWithPage,
  makeLimit: typeof makeMessageLimit,
  makeMark: typeof makeTypingMark,
  makeRemover: typeof makeFrameRemover,
): void {
  const frames = new Map<number, HTMLIFrameElement>();
  let titleEnd = '';
  const shownArea = document.getElementById('shown')!;
  const parkedArea = document.getElementById('parked')!;
  const sendNews = (news: HostNews) =>
    (window as unknown as Record<string, (text: string) => void>)[bindingName]!(JSON.stringify(news));

  const readScreenArea = (): Rectangle => {
    const { availLeft: x, availTop: y, availWidth: width, availHeight: height } = screen as PlacedScreen;
    return { x, y, width, height };
  };
  const readPlace = () => JSON.stringify([screenX, screenY, readScreenArea()]);
  /** The place in the latest report. */
  let sentPlace = '';
  const sendBounds = () => {
    sentPlace = readPlace();
    sendNews({
      is: 'changed',
      innerSize: [innerWidth, innerHeight],
      outerBounds: { x: screenX, y: screenY, width: outerWidth, height: outerHeight },
      screen: readScreenArea(),
    });
  };
  /** Keys go to the window's own page until its user chooses another one. */
  const focusPage = () => {
    if (document.activeElement === document.body) frames.values().next().value?.focus();
  };

  const watchWindow = () => {
    addEventListener('resize', sendBounds);
    addEventListener('visibilitychange', sendBounds);
    // No event tells that a window was moved, or that its screen has changed.
    setInterval(() => readPlace() !== sentPlace && sendBounds(), 250);
    const sendFocus = () => setTimeout(() => sendNews({ is: 'focus', on: document.hasFocus() }));
    addEventListener('focus', sendFocus);
    addEventListener('blur', sendFocus);
    keepKeyboard(focusPage);
    // The engine then asks the shell before it closes the window for the user.
    addEventListener('beforeunload', event => {
      sendNews({ is: 'beforeunload' });
      event.preventDefault();
    });
  };

  /** Moves a frame by `moveBefore`, which keeps its page. Every other way to move a frame loads the page again. */
  const moveTo = (parent: HTMLElement, frame: HTMLIFrameElement) => {
    if (frame.parentElement === parent) return;
    (parent as unknown as { moveBefore(node: Node, before: Node | null): void }).moveBefore(frame, null);
    sendVisibility(frame);
  };

  /** The frame that fills the screen in the browser's own way, as a film in a nested frame does. It hides all others. */
  const findFilmFrame = () => document.fullscreenElement as HTMLIFrameElement | null;
  /** Whether the film hides a frame that should lie above it. Only frames that can be seen have the `tabIndex` 0. */
  const isHiddenByFilm = (frame: HTMLIFrameElement): boolean => {
    const film = findFilmFrame();
    const { pointerEvents, zIndex } = frame.style;
    const isClickable = frame.parentElement === shownArea && frame.tabIndex === 0 && !pointerEvents;
    return film !== null && isClickable && Number(zIndex) > Number(film.style.zIndex);
  };

  let isWindowSeen = true;
  const sendVisibility = (frame: HTMLIFrameElement) =>
    frame.contentWindow?.postMessage(
      { [visibilityKey]: isWindowSeen && frame.parentElement === shownArea },
      '*',
    );

  /** The page whose frame has sent the message, or contains the frame that has. */
  const pageIdOf = (source: Window | null): number | undefined => {
    let root = source;
    while (root?.parent && root.parent !== window) root = root.parent;
    return [...frames].find(([, frame]) => frame.contentWindow === root)?.[0];
  };
  const isTooMuch = makeLimit((pageId, origin) => sendNews({ is: 'too-many-messages', pageId, origin }));
  const setTyping = makeMark(typingKey, parkedArea);
  const removeFrame = makeRemover(removalMessage, parkedArea);

  addEventListener('message', ({ data, origin, source, ports }) => {
    const pageId = pageIdOf(source as Window | null);
    if (pageId !== undefined && isTooMuch(pageId, origin)) return;
    if (data?.[visibilityKey] === null) {
      const askingFrame = [...frames.values()].find(frame => frame.contentWindow === source);
      if (askingFrame) sendVisibility(askingFrame);
    } else if (typeof data?.[typingKey] === 'number') {
      setTyping(data[typingKey]);
    } else if (typeof data?.text === 'string' && data.secret) {
      sendNews({ is: 'last-word', word: data, origin });
    } else {
      // The message is for the page of the window or view. It returns to its sender, where `redirectFromTop` passes it on.
      (source as Window | null)?.postMessage({ [topKey]: { origin, message: data } }, '*', [...ports]);
    }
  });

  const createFrame = () => {
    const frame = document.createElement('iframe');
    frame.allow = allow;
    frame.referrerPolicy = 'no-referrer';
    frame.sandbox.value = sandbox;
    parkedArea.append(frame);
    return frame;
  };
  let readyFrame = createFrame();
  let releasePicture = () => {};

  const calls: HostCalls = {
    begin(suffix) {
      if (titleEnd) return;
      watchWindow();
      titleEnd = suffix;
      document.title += suffix;
    },
    renewFrame() {
      readyFrame.remove();
      readyFrame = createFrame();
    },
    add(pageId) {
      frames.set(pageId, readyFrame);
      readyFrame = createFrame();
    },
    place(pageId, { bounds, level, isVisible, isClickThrough, backgroundColor, zoomFactor }) {
      const frame = frames.get(pageId);
      if (!frame) return;
      const { x, y, width, height } = bounds ?? { x: 0, y: 0, width: innerWidth, height: innerHeight };
      const wasHidden = isHiddenByFilm(frame);
      const toCssLength = (pixels: number) => `${pixels / zoomFactor}px`;
      Object.assign(frame.style, {
        left: toCssLength(x),
        top: toCssLength(y),
        width: bounds ? toCssLength(width) : `${100 / zoomFactor}%`,
        height: bounds ? toCssLength(height) : `${100 / zoomFactor}%`,
        zoom: `${zoomFactor}`,
        zIndex: `${level}`,
        // Stays laid out and at work, unlike a frame that is taken out of the page.
        opacity: isVisible ? '' : '0',
        pointerEvents: isClickThrough ? 'none' : '',
        background: backgroundColor,
      });
      // The Tab key leads only into pages that can be seen. Courseware is one pixel large until its room shows it.
      frame.tabIndex = isVisible && (!bounds || (bounds.width > 1 && bounds.height > 1)) ? 0 : -1;
      moveTo(shownArea, frame);
      // `followFullScreen` hears this. The browser itself doesn't take an app's window out of full screen.
      if (!wasHidden && isHiddenByFilm(frame))
        findFilmFrame()?.contentWindow?.postMessage(leaveFullScreenMessage, '*');
      focusPage();
    },
    park(pageId) {
      const frame = frames.get(pageId);
      if (frame) moveTo(parkedArea, frame);
    },
    remove(pageId) {
      const frame = frames.get(pageId);
      frames.delete(pageId);
      if (frame) removeFrame(frame);
    },
    focus(pageId) {
      frames.get(pageId)?.contentWindow?.focus();
    },
    refocus(pageId) {
      // On a busy computer, the frame may have lost the focus while its page came.
      focusPage();
      const frame = frames.get(pageId);
      if (!frame || document.activeElement !== frame) return;
      frame.blur();
      frame.focus();
    },
    restart(pageId, url) {
      const frame = frames.get(pageId);
      if (frame) frame.src = url;
    },
    post(pageId, message) {
      frames.get(pageId)?.contentWindow?.postMessage(message, '*');
    },
    reportBounds: sendBounds,
    setSeen(isSeen) {
      isWindowSeen = isSeen;
      for (const frame of frames.values()) sendVisibility(frame);
    },
    setTitle(title) {
      document.title = title + titleEnd;
    },
    setIcon(url) {
      document.querySelector<HTMLLinkElement>('link[rel=icon]')!.href = url;
    },
    holdPicture() {
      releasePicture();
      // While a transition is being prepared, the engine doesn't draw this page again. So it goes on showing the old
      // document of a frame. Documents that stay are still drawn, but get no clicks.
      const whenReleased = new Promise<void>(resolve => (releasePicture = resolve));
      return new Promise(resolve => {
        const { ready } = document.startViewTransition(() => {
          resolve();
          return whenReleased;
        });
        // Fails when the window is minimised.
        ready.catch(() => {});
      });
    },
    releasePicture: () => releasePicture(),
    setBackground(color) {
      document.body.style.background = color;
    },
  };
  Object.assign(window, { [globalName]: calls });
}
