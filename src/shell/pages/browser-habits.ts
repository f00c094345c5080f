/** Runs in every frame: what a browser does by itself with keys, clicks and dropped files has no place in the client. */
export const WITHOUT_BROWSER_HABITS = `{ const __name = f => f; (${dropBrowserHabits})(); }`;

function dropBrowserHabits(): void {
  // Keys for editing text stay allowed with Ctrl. With Shift as well, some of the letters open the browser's settings
  // and tools.
  const editing = /^([acvxyzbi]|Arrow.*|Backspace|Delete|Insert|Home|End|Enter)$/i;
  const editingWithShift = /^([vz]|Arrow.*|Backspace|Home|End|Enter)$/i;
  const isBrowserKey = ({ key, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean =>
    // Keyboards have keys of their own for browsers: "BrowserRefresh" would end the window.
    /^(F\d+|Browser\w+|New|Open|Close|Save|Find|Print|Help)$/.test(key) ||
    // The browser's task manager.
    (key === 'Escape' && shiftKey) ||
    (altKey && !ctrlKey && /^(Arrow(Left|Right)|Home)$/.test(key)) ||
    // On a Mac; elsewhere Alt with Ctrl types letters.
    (altKey && metaKey) ||
    ((ctrlKey || metaKey) && !altKey && !(shiftKey ? editingWithShift : editing).test(key));
  /** Keeps the browser from acting, but not the page: many listeners ignore events that somebody has dealt with. */
  const prevent = (event: Event): void => {
    event.preventDefault();
    let isPrevented = false;
    Object.defineProperties(event, {
      defaultPrevented: { configurable: true, get: () => isPrevented },
      preventDefault: {
        configurable: true,
        writable: true,
        value: () => {
          isPrevented = true;
        },
      },
    });
  };
  const refuse = <K extends keyof WindowEventMap>(type: K, isMeant: (event: WindowEventMap[K]) => boolean) =>
    addEventListener(type, event => isMeant(event) && prevent(event), {
      capture: true,
      passive: false,
    });

  refuse('keydown', isBrowserKey);
  refuse('wheel', ({ ctrlKey }) => ctrlKey);
  refuse('contextmenu', () => true);
  // With these keys held, and at the middle button, a link opens a window of the browser.
  const isOnLink = (event: Event) => event.composedPath().some(one => (one as Element).localName === 'a');
  refuse('click', event => (event.ctrlKey || event.metaKey || event.shiftKey) && isOnLink(event));
  refuse('auxclick', isOnLink);
  // The buttons "back" and "forward" of a mouse.
  refuse('mouseup', ({ button }) => button > 2);
  /**
   * While the page's own things are dragged, it decides where they can be dropped. Pictures count as files, but the
   * browser opens only what comes from outside.
   */
  let isOwn = false;
  const begin = () => {
    isOwn = true;
    // "dragend" doesn't come if the page has removed what was dragged, but no pointer moves during a drag.
    addEventListener('pointermove', end, { capture: true, once: true });
  };
  const end = () => {
    isOwn = false;
  };
  addEventListener('dragstart', begin, true);
  addEventListener('dragend', end, true);
  /** A file field takes what is dropped on it. Anywhere else the browser would show the file. */
  const wouldShow = (event: DragEvent): boolean => {
    const [target] = event.composedPath() as Partial<Element>[];
    const isTaken = isOwn || target?.matches?.('input[type=file]:enabled');
    return !isTaken && (event.dataTransfer?.types.includes('Files') ?? false);
  };
  refuse('dragover', wouldShow);
  refuse('drop', wouldShow);
}
