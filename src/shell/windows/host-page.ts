import { PRODUCT } from '../engine/product';
import { WITHOUT_BROWSER_HABITS } from '../in-page/browser-habits';
import { TYPING_KEY } from '../in-page/focus-guard';
import { LEAVE_SCREEN } from '../in-page/full-screen';
import type { LastWord } from '../in-page/port-script';
import { TOP_KEY } from '../in-page/top-window';
import { REMOVAL } from '../in-page/unload';
import { VISIBILITY_KEY } from '../in-page/visibility';
import type { FrameCalls } from '../pages/page';
import type { Rectangle } from '../types';

/** How one page lies in its window. */
export interface Placement {
  /** Nothing: the page fills the window. */
  bounds: Rectangle | null;
  /** Higher ones lie above. */
  level: number;
  visible: boolean;
  clickThrough: boolean;
  background: string;
  zoom: number;
}

/** What the host page reports; sizes in its own units. `screen` is the part of the screen that panels leave free. */
export type HostNews =
  | { is: 'changed'; inner: [width: number, height: number]; outer: Rectangle; screen: Rectangle }
  | { is: 'focus'; on: boolean }
  /** The engine asks whether the window's own page may be left ("beforeunload"). */
  | { is: 'asked' }
  /** `origin` is the sender's origin as the engine states it. */
  | { is: 'last-word'; word: LastWord; origin: string }
  /** The page, or a frame of this origin in it, sends so many messages that all windows wait. */
  | { is: 'flood'; page: number; origin: string };

/** Not every engine can lock keys. */
interface LockingNavigator extends Navigator {
  keyboard?: { lock(keys: string[]): Promise<void> };
}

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
  add(page: number): void;
  place(page: number, placement: Placement): void;
  /** Takes the page out of sight; it lives on. */
  park(page: number): void;
  remove(page: number): void;
  /** Asks for the news "changed". */
  report(): void;
  /** Whether the window is one that its user can see. */
  setSeen(on: boolean): void;
  setTitle(title: string): void;
  setIcon(url: string): void;
  setBackground(color: string): void;
  /** Resolves when the window keeps its picture, whatever its pages show, until `releasePicture`. */
  holdPicture(): Promise<void>;
  releasePicture(): void;
}

export const HOST_GLOBAL = 'shellHost';
export const HOST_BINDING = 'shellHostNews';
export const hostBegin = (titleEnd: string): string => `${HOST_GLOBAL}.begin('${titleEnd}')`;

/** The page of a window: nothing but frames, one for the window's own page and one for each view over it. */
export const hostPage = (): string => `<!doctype html>
<meta charset="utf-8"><title>${PRODUCT}</title><link rel="icon" href="data:,">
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
${WITHOUT_BROWSER_HABITS}
{
  // The development runner marks functions with this name.
  const __name = f => f;
  window.${HOST_GLOBAL} = (${runInHost})(${JSON.stringify(CONFIG)});
}</script>`;

/**
 * What frames may use. `geolocation` and `midi` are missing: the browser would ask the student in the name of the host page,
 * and its question would cover even the next page. So is `display-capture`: without any question, a page could record the
 * whole screen, with all that the family has open there.
 */
const FACILITIES = [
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
const ALLOW = FACILITIES.map(name => `${name} *`).join('; ');

/** Everything but new windows. `loadOutOfSight` saves the files that they would lead to. */
const SANDBOX = [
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
  binding: HOST_BINDING,
  allow: ALLOW,
  sandbox: SANDBOX,
  visibilityKey: VISIBILITY_KEY,
  topKey: TOP_KEY,
  typingKey: TYPING_KEY,
  leaveScreen: LEAVE_SCREEN,
  removal: REMOVAL,
};

function runInHost({
  binding,
  allow,
  sandbox,
  visibilityKey,
  topKey,
  typingKey,
  leaveScreen,
  removal,
}: typeof CONFIG): HostCalls {
  const frames = new Map<number, HTMLIFrameElement>();
  let titleEnd = '';
  const shown = document.getElementById('shown')!;
  const parked = document.getElementById('parked')!;
  const tell = (news: HostNews) =>
    (window as unknown as Record<string, (text: string) => void>)[binding]!(JSON.stringify(news));

  const screenNow = (): Rectangle => {
    const { availLeft: x, availTop: y, availWidth: width, availHeight: height } = screen as PlacedScreen;
    return { x, y, width, height };
  };
  const tellSize = () =>
    tell({
      is: 'changed',
      inner: [innerWidth, innerHeight],
      outer: { x: screenX, y: screenY, width: outerWidth, height: outerHeight },
      screen: screenNow(),
    });
  /** Keys go to the window's own page until its user chooses another one. */
  const focusPage = () => {
    if (document.activeElement === document.body) frames.values().next().value?.focus();
  };

  let hasKeys = false;
  /**
   * Gives the keyboard to the frame that has the focus. The engine may give it to this page instead, as in a window
   * that comes up slowly. The frame then believes that it has the keyboard, so no click of the user would bring it
   * back.
   */
  const handKeysOn = () => {
    // A click that fills the screen with a film may leave no frame with the focus. Then Esc would have no effect.
    const frame = document.fullscreenElement ?? document.activeElement;
    if (!hasKeys || !(frame instanceof HTMLIFrameElement)) return;
    frame.blur();
    frame.focus();
  };

  const watch = () => {
    // In full screen the engine keeps Esc to itself, and does nothing with it in an app's window.
    addEventListener('fullscreenchange', () => {
      if (document.fullscreenElement)
        (navigator as LockingNavigator).keyboard?.lock(['Escape']).catch(() => {});
    });
    addEventListener('resize', tellSize);
    addEventListener('visibilitychange', tellSize);
    let place = '';
    setInterval(() => {
      // No event tells that a window was moved, or that its screen has changed.
      const now = JSON.stringify([screenX, screenY, screenNow()]);
      if (now !== place) tellSize();
      place = now;
    }, 250);
    const tellFocus = () => setTimeout(() => tell({ is: 'focus', on: document.hasFocus() }));
    addEventListener('focus', tellFocus);
    addEventListener('focus', focusPage);
    addEventListener('blur', tellFocus);
    addEventListener('focus', () => {
      hasKeys = true;
      // Normally the frame has the keyboard a moment later.
      setTimeout(handKeysOn, 50);
    });
    addEventListener('blur', () => (hasKeys = false));
    addEventListener('keydown', handKeysOn);
    // The engine then asks the shell before it closes the window for the user.
    addEventListener('beforeunload', event => {
      tell({ is: 'asked' });
      event.preventDefault();
    });
  };

  /** Moves a frame by `moveBefore`, which keeps its page. Every other way to move a frame loads the page again. */
  const moveTo = (parent: HTMLElement, frame: HTMLIFrameElement) => {
    if (frame.parentElement === parent) return;
    (parent as unknown as { moveBefore(node: Node, before: Node | null): void }).moveBefore(frame, null);
    tellSeen(frame);
  };

  /** The frame that fills the screen in the browser's own way, as a film in a nested frame does. It hides all others. */
  const filmNow = () => document.fullscreenElement as HTMLIFrameElement | null;
  /** Whether the film hides a frame that should lie above it. Only frames that can be seen have the `tabIndex` 0. */
  const isHiddenByFilm = (frame: HTMLIFrameElement): boolean => {
    const film = filmNow();
    const { pointerEvents, zIndex } = frame.style;
    const isReached = frame.parentElement === shown && frame.tabIndex === 0 && !pointerEvents;
    return film !== null && isReached && Number(zIndex) > Number(film.style.zIndex);
  };

  let isWindowSeen = true;
  const tellSeen = (frame: HTMLIFrameElement) =>
    frame.contentWindow?.postMessage({ [visibilityKey]: isWindowSeen && frame.parentElement === shown }, '*');

  /** An empty frame, which has its name only while the student is typing. */
  const typingMark = document.createElement('iframe');
  typingMark.name = typingKey;
  let pause = 0;
  /** Marks the student as typing for so many milliseconds. */
  const setTyping = (time: number) => {
    window.clearTimeout(pause);
    if (time > 0) pause = window.setTimeout(setTyping, time, 0);
    if (time > 0 && !typingMark.parentElement) parked.append(typingMark);
    if (typingMark.contentWindow) typingMark.contentWindow.name = time > 0 ? typingKey : '';
  };

  /** From a page that sends more, the browser hardly gets to anything else, and all windows wait. */
  const MOST_MESSAGES = 5000;
  /**
   * How many messages each page and its frames have sent. One is forgotten in each millisecond: from a page that
   * never stops sending, a busy computer gets more than these 1000 a second, but fewer than 5000.
   */
  const sent = new Map<number, number>();
  let forgottenAt = 0;

  /** Counts a message. Returns whether its page has sent too many, which the shell is told once a second. */
  const isTooMuch = (source: Window | null, origin: string): boolean => {
    const passed = Math.round(performance.now() - forgottenAt);
    if (passed > 1000) {
      forgottenAt += passed;
      for (const [page, count] of sent) sent.set(page, Math.max(0, Math.min(count, MOST_MESSAGES) - passed));
    }
    let root = source;
    while (root?.parent && root.parent !== window) root = root.parent;
    const [page] = [...frames].find(([, frame]) => frame.contentWindow === root) ?? [];
    if (page === undefined) return false;
    const count = (sent.get(page) ?? 0) + 1;
    sent.set(page, count);
    if (count === MOST_MESSAGES) tell({ is: 'flood', page, origin });
    return count >= MOST_MESSAGES;
  };

  addEventListener('message', ({ data, origin, source, ports }) => {
    if (isTooMuch(source as Window | null, origin)) return;
    if (data?.[visibilityKey] === null) {
      const asker = [...frames.values()].find(frame => frame.contentWindow === source);
      if (asker) tellSeen(asker);
    } else if (typeof data?.[typingKey] === 'number') {
      setTyping(data[typingKey]);
    } else if (typeof data?.text === 'string' && data.secret) {
      tell({ is: 'last-word', word: data, origin });
    } else {
      // The message is for the page of the window or view. It returns to its sender, where `replaceTop` passes it on.
      (source as Window | null)?.postMessage({ [topKey]: { origin, message: data } }, '*', [...ports]);
    }
  });

  const newFrame = () => {
    const frame = document.createElement('iframe');
    frame.allow = allow;
    frame.referrerPolicy = 'no-referrer';
    frame.sandbox.value = sandbox;
    parked.append(frame);
    return frame;
  };
  /**
   * Tries out whether the browser fires "pagehide" in a frame that is removed. Version 156 can already be told not to
   * ("OmitSubframeDetachmentEventsOnRemoval").
   */
  const tryRemoval = (): boolean => {
    let isHeard = false;
    const frame = document.createElement('iframe');
    // The shell loads pages into new frames without a name.
    frame.name = removal;
    parked.append(frame);
    frame.contentWindow!.addEventListener('pagehide', () => (isHeard = true));
    frame.remove();
    return isHeard;
  };
  let isRemovalHeard: boolean | undefined;
  /** Milliseconds for a closed page. */
  const TIME_TO_SAVE = 300;
  let readyFrame = newFrame();
  let releasePicture = () => {};

  return {
    begin(end) {
      if (titleEnd) return;
      watch();
      titleEnd = end;
      document.title += end;
    },
    renewFrame() {
      readyFrame.remove();
      readyFrame = newFrame();
    },
    add(page) {
      frames.set(page, readyFrame);
      readyFrame = newFrame();
    },
    place(page, { bounds, level, visible, clickThrough, background, zoom }) {
      const frame = frames.get(page);
      if (!frame) return;
      const { x, y, width, height } = bounds ?? { x: 0, y: 0, width: innerWidth, height: innerHeight };
      const wasHidden = isHiddenByFilm(frame);
      const length = (pixels: number) => `${pixels / zoom}px`;
      Object.assign(frame.style, {
        left: length(x),
        top: length(y),
        width: bounds ? length(width) : `${100 / zoom}%`,
        height: bounds ? length(height) : `${100 / zoom}%`,
        zoom: `${zoom}`,
        zIndex: `${level}`,
        // Stays laid out and at work, unlike a frame that is taken out of the page.
        opacity: visible ? '' : '0',
        pointerEvents: clickThrough ? 'none' : '',
        background,
      });
      // The Tab key leads only into pages that can be seen. Courseware is one pixel large until its room shows it.
      frame.tabIndex = visible && (!bounds || (bounds.width > 1 && bounds.height > 1)) ? 0 : -1;
      moveTo(shown, frame);
      // `followFullScreen` hears this. The browser itself doesn't take an app's window out of full screen.
      if (!wasHidden && isHiddenByFilm(frame)) filmNow()?.contentWindow?.postMessage(leaveScreen, '*');
      focusPage();
    },
    park(page) {
      const frame = frames.get(page);
      if (frame) moveTo(parked, frame);
    },
    remove(page) {
      const frame = frames.get(page);
      frames.delete(page);
      if (!frame) return;
      // Tried out only once: a new frame holds up the window for some 20 ms.
      isRemovalHeard ??= tryRemoval();
      if (isRemovalHeard) return frame.remove();
      frame.contentWindow?.postMessage(removal, '*');
      setTimeout(() => frame.remove(), TIME_TO_SAVE);
    },
    focus(page) {
      frames.get(page)?.contentWindow?.focus();
    },
    refocus(page) {
      // On a busy computer, the frame may have lost the focus while its page came.
      focusPage();
      const frame = frames.get(page);
      if (!frame || document.activeElement !== frame) return;
      frame.blur();
      frame.focus();
    },
    restart(page, url) {
      const frame = frames.get(page);
      if (frame) frame.src = url;
    },
    post(page, message) {
      frames.get(page)?.contentWindow?.postMessage(message, '*');
    },
    report: tellSize,
    setSeen(on) {
      isWindowSeen = on;
      for (const frame of frames.values()) tellSeen(frame);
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
      const isReleased = new Promise<void>(resolve => (releasePicture = resolve));
      return new Promise(resolve => {
        const { ready } = document.startViewTransition(() => {
          resolve();
          return isReleased;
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
}
