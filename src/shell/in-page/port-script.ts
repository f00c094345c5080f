import { makeTextPieces, PIECE_TAKEN, PIECES_AT_ONCE } from '../messages/text-pieces';
import { makeValueCodec, type ValueCodec } from '../messages/value-codec';
import { type PagePort, PORT_GLOBAL } from '../page';
import type { Transferable } from '../types';
import { KEYBOARD_MOVED } from './focus-return';
import { followFullScreen, LEAVE_SCREEN } from './full-screen';

/** What a page tells the shell itself; the client's own messages travel as "send", "ask" and "block". */
export type PageNews =
  | { is: 'unfocused' }
  | { is: 'focus'; on: boolean }
  | { is: 'full-screen'; on: boolean }
  | { is: 'title'; title: string }
  | { is: 'bridge-error'; script: string; error: string }
  | { is: 'drag'; phase: 'start' | 'move' | 'end' | 'double-click'; x: number; y: number };

/** The prefix of the keys of messages that a document sends while it is being left. */
export const LAST_WORD = 'last-word-';
/** Such a message when it comes through the page of its window. */
export interface LastWord {
  secret: string;
  text: string;
  isRootFrame: boolean;
}

export interface PortConfig {
  /** The engine's function that carries texts to the shell. */
  binding: string;
  /** Known to the shell and its script only. */
  secret: string;
  blockingAddress: string;
  global: string;
  lastWord: string;
  keyboardMoved: string;
  leaveScreen: string;
  pageId: number;
  windowId: number;
  /** Name of the bridge script; "" for a page without one. */
  bridge: string;
  nestedFrames: boolean;
  asksStart: boolean;
  piecesAtOnce: number;
  pieceTaken: string;
}

/** The whole text that runs in a page before its own first script. */
export function pageScript(config: PortConfig, bridgeSource: string): string {
  // The development runner wraps functions in calls of `__name`, which pages don't have.
  return `(() => { 'use strict'; const __name = f => f;
(${runInPage})(${JSON.stringify(config)}, ${makeValueCodec}, ${makeTextPieces}, ${followFullScreen}, function () {
${bridgeSource}
}); })();`;
}

type Given = Omit<
  PortConfig,
  'global' | 'lastWord' | 'keyboardMoved' | 'leaveScreen' | 'piecesAtOnce' | 'pieceTaken'
>;

export const makePortConfig = (config: Given): PortConfig => ({
  ...config,
  piecesAtOnce: PIECES_AT_ONCE,
  pieceTaken: PIECE_TAKEN,
  global: PORT_GLOBAL,
  lastWord: LAST_WORD,
  keyboardMoved: KEYBOARD_MOVED,
  leaveScreen: LEAVE_SCREEN,
});

/**
 * Runs in the page and therefore uses nothing from this module but types. It shares the page's globals: whatever is
 * needed later is taken before the page can change it.
 */
function runInPage(
  config: PortConfig,
  makeCodec: typeof makeValueCodec,
  makePieces: typeof makeTextPieces,
  followScreen: typeof followFullScreen,
  runBridge: () => void,
): void {
  const scope = globalThis as unknown as Record<string, Transferable>;
  const carry: ((text: string) => void) | undefined = scope[config.binding];
  delete scope[config.binding];
  const host = window.parent;
  const isRootFrame = host === window.top && host !== window;
  if (!carry || !(isRootFrame || config.nestedFrames)) return;

  const { stringify } = JSON;
  const { XMLHttpRequest, removeEventListener, reportError } = window;
  const bytesToText = (bytes: Uint8Array): string => {
    let text = '';
    for (let i = 0; i < bytes.length; i += 8192) {
      text += String.fromCharCode(...bytes.subarray(i, i + 8192));
    }
    return btoa(text);
  };
  const codec: ValueCodec = makeCodec(
    bytes => ('toBase64' in bytes ? (bytes as { toBase64(): string }).toBase64() : bytesToText(bytes)),
    text => Uint8Array.from(atob(text), letter => letter.charCodeAt(0)),
  );

  const pieces = makePieces();
  /**
   * The document that is being left. Pages save the student's work then, but the engine no longer delivers all messages.
   * The script can outlive it, as `FRAME_SCRIPT` explains.
   */
  let left: Document | null = null;
  const isLeaving = () => left === document;
  let lastWords = 0;
  const documentId = Math.random();
  const setLeaving = ({ type, isTrusted }: Event) => {
    if (!isTrusted) return;
    left = type === 'pagehide' ? document : null;
    if (left) hurry();
  };
  addEventListener('pagehide', setLeaving, true);
  addEventListener('pageshow', setLeaving, true);

  /**
   * A message that waits to be sent. A long one goes in pieces, so that other pages' messages get through in between,
   * and the page's next messages wait for it.
   */
  type Outgoing = { kind: string; rest: string[]; pieces: string[]; sent: number; next: Outgoing | null };
  let first: Outgoing | null = null;
  let last: Outgoing | null = null;
  let onTheWay = 0;
  const sendOn = (all: boolean) => {
    while (first && (all || onTheWay < config.piecesAtOnce)) {
      const { pieces: parts, sent } = first;
      first.sent += 1;
      if (first.sent < parts.length) onTheWay += 1;
      else first = first.next;
      carry(parts[sent]!);
    }
  };

  // Put together as text, so that nothing the page has changed can alter what kind of message it is.
  const textsOf = (kind: string, key: string, [first, ...rest]: string[]) => [
    `["${kind}",${stringify(key)},${first}`,
    ...rest,
  ];
  /**
   * Sends a message of a page that is being left both through the engine and through the window's page, because only
   * one of the two may still work. By the key the shell notices a message that arrives twice.
   */
  const sayLast = (kind: string, rest: string[]) => {
    const texts = textsOf(kind, `${config.lastWord}${documentId}-${++lastWords}`, rest);
    const word: LastWord = { secret: config.secret, text: texts.join(''), isRootFrame };
    window.top!.postMessage(word, '*');
    for (const piece of pieces.cut(texts)) carry(piece);
  };
  const hurry = () => {
    for (; first; first = first.next) sayLast(first.kind, first.rest);
  };
  const post = (kind: string, key: string, channel: string, values: Transferable) => {
    const [json, ...texts] = codec.encode(values);
    const rest = [`${stringify(`${channel}`)}]\n${json}`, ...texts];
    if (isLeaving()) return sayLast(kind, rest);
    const message = { kind, rest, pieces: pieces.cut(textsOf(kind, key, rest)), sent: 0, next: null };
    if (first) last!.next = message;
    else first = message;
    last = message;
    sendOn(false);
  };
  const tell = (news: PageNews) => post('news', '', '', news);

  type Pending = { resolve: (value: Transferable) => void; reject: (error: Error) => void };
  const pending: Record<string, Pending> = { __proto__: null } as never;
  const listeners: Record<string, ((...args: Transferable[]) => void)[]> = { __proto__: null } as never;
  let lastKey = 0;

  const deliver = (channel: string, values: Transferable[]) => {
    for (const listener of listeners[channel] ?? []) {
      try {
        listener(...values);
      } catch (error) {
        reportError(error);
      }
    }
  };

  type Message = [number: number, kind: string, name: string, value: Transferable];
  const early: Record<number, Message> = { __proto__: null } as never;
  let lastNumber = 0;
  /**
   * Takes messages in the order of their numbers, and each only once. While the page is being replaced they come from
   * the engine and through the window's page, and some come twice.
   */
  const receive = (text: string) => {
    const message: Message = codec.decode(text);
    if (message[0] <= lastNumber) return;
    early[message[0]] = message;
    for (let next = early[lastNumber + 1]; next; next = early[lastNumber + 1]) {
      lastNumber += 1;
      delete early[lastNumber];
      take(next);
    }
  };
  const take = ([, kind, name, value]: Message) => {
    if (kind === 'push') return deliver(name, value);
    const question = pending[name];
    delete pending[name];
    if (kind === 'answer') question?.resolve(value);
    else question?.reject(new Error(value));
  };

  const requestSync = (kind: string, channel: string, values: Transferable[]): Transferable => {
    lastKey += 1;
    const key = `${config.secret}-${lastKey}-${Math.random()}`;
    post(kind, key, channel, values);
    // The page is blocked from here on and could send no further pieces.
    sendOn(true);
    // A page that is being left has no use for the answer, and the engine refuses its blocking requests.
    if (isLeaving()) return undefined;
    const answer = new XMLHttpRequest();
    answer.open('GET', config.blockingAddress + key, false);
    answer.send();
    if (answer.status !== 200) throw new Error(answer.responseText);
    return codec.decode(answer.responseText);
  };

  const join = pieces.joiner();
  const receivePiece = (piece: string) => {
    if (piece === config.pieceTaken) {
      onTheWay -= 1;
      return sendOn(false);
    }
    const text = join(piece);
    if (text !== null) receive(text);
  };
  // The engine hands the function over to the shell; the page never gets hold of it.
  console.debug(config.secret, receivePiece);
  console.clear = () => {};
  const hostMessage = (event: MessageEvent) => {
    if (event.source !== host || event.data?.secret !== config.secret) return;
    event.stopImmediatePropagation();
    receive(event.data.text);
  };
  addEventListener('message', hostMessage as EventListener, true);

  if (isRootFrame) {
    makeTopLevel();
    watchPage();
    watchDragging();
  }
  if (config.bridge) startBridge();

  /** Makes a view look like a top-level page to its own scripts. */
  function makeTopLevel(): void {
    const own = { configurable: true, enumerable: true };
    Object.defineProperty(window, 'parent', { ...own, value: window, writable: true });
    Object.defineProperty(window, 'frameElement', { ...own, value: null });
  }

  function watchPage(): void {
    addEventListener('focus', event => event.target === window && tell({ is: 'focus', on: true }), true);
    addEventListener(
      'blur',
      event => {
        // A nested frame that takes the focus leaves it in this page.
        if (event.target === window)
          setTimeout(() => document.hasFocus() || tell({ is: 'focus', on: false }));
      },
      true,
    );
    // The browser tells only a nested frame that it gets the keyboard from another page, or loses it to one.
    const hearNested = (event: MessageEvent) => {
      if (event.data !== config.keyboardMoved) return;
      event.stopImmediatePropagation();
      tell({ is: 'focus', on: document.hasFocus() });
    };
    addEventListener('message', hearNested, true);
    followScreen(config.leaveScreen, on => tell({ is: 'full-screen', on }));
    let title = '';
    const titleChanged = () => {
      if (document.title === title) return;
      title = document.title;
      tell({ is: 'title', title });
    };
    addEventListener('DOMContentLoaded', () => {
      // The browser itself obeys `autofocus` only when it draws the page.
      if (document.activeElement === document.body)
        document.querySelector<HTMLElement>('[autofocus]')?.focus();
      if (document.activeElement === document.body && !document.hasFocus()) tell({ is: 'unfocused' });
      titleChanged();
      const observer = new MutationObserver(titleChanged);
      observer.observe(document.head ?? document, { childList: true, characterData: true, subtree: true });
    });
  }

  /** The engine knows drag regions in a window's own page only, so they are followed by hand. */
  function watchDragging(): void {
    // Only the user drags the window: events that a page has made itself don't count.
    const isDragRegion = (event: Event): boolean => {
      if (!event.isTrusted) return false;
      for (const node of event.composedPath()) {
        const region = node instanceof Element ? getComputedStyle(node).getPropertyValue('app-region') : '';
        if (region === 'drag' || region === 'no-drag') return region === 'drag';
      }
      return false;
    };
    let isDragging = false;
    /** Prevents scrolling, which would cancel the pointer events of the finger that drags the window. */
    const keepFinger = (event: Event) => event.preventDefault();
    const report = (event: MouseEvent, phase: 'start' | 'move' | 'end' | 'double-click') => {
      // For touches, the engine's `screenX` is relative to the window, not to the screen.
      const isFinger = (event as PointerEvent).pointerType === 'touch';
      const x = isFinger ? screenX + event.clientX : event.screenX;
      const y = isFinger ? screenY + event.clientY : event.screenY;
      tell({ is: 'drag', phase, x, y });
    };
    addEventListener(
      'pointerdown',
      event => {
        if (!event.isPrimary || event.button !== 0 || !isDragRegion(event)) return;
        isDragging = true;
        addEventListener('touchmove', keepFinger, { capture: true, passive: false });
        (event.target as Element).setPointerCapture(event.pointerId);
        report(event, 'start');
      },
      true,
    );
    addEventListener('pointermove', event => isDragging && event.isPrimary && report(event, 'move'), true);
    const end = (event: PointerEvent) => {
      if (!event.isPrimary) return;
      if (isDragging) report(event, 'end');
      isDragging = false;
      removeEventListener('touchmove', keepFinger, true);
    };
    addEventListener('pointerup', end, true);
    addEventListener('pointercancel', end, true);
    addEventListener('dblclick', event => isDragRegion(event) && report(event, 'double-click'), true);
  }

  function startBridge(): void {
    try {
      const port: PagePort = {
        pageId: config.pageId,
        windowId: config.windowId,
        isRootFrame,
        start: config.asksStart ? requestSync('start', '', []) : {},
        send: (channel, ...args) => post('send', '', channel, args),
        request: (channel, ...args) =>
          new Promise((resolve, reject) => {
            lastKey += 1;
            const key = `${lastKey}`;
            post('ask', key, channel, args);
            pending[key] = { resolve, reject };
          }),
        requestSync: (channel, ...args) => requestSync('block', channel, args),
        on: (channel, listener) => {
          listeners[channel] = [...(listeners[channel] ?? []), listener];
          return () => {
            listeners[channel] = (listeners[channel] ?? []).filter(other => other !== listener);
          };
        },
      };
      scope[config.global] = port;
      runBridge();
    } catch (error) {
      tell({
        is: 'bridge-error',
        script: config.bridge,
        error: error instanceof Error ? `${error.stack}` : `${error}`,
      });
    } finally {
      delete scope[config.global];
    }
  }
}
