import { scriptOf } from '../tools/script-of';

/** Runs in every frame: what a browser does by itself with keys, clicks and dropped files has no place in the client. */
export const BROWSER_HABITS_SCRIPT = scriptOf(dropBrowserHabits);

function dropBrowserHabits(): void {
  // Keys for editing text stay allowed with Ctrl. With Shift as well, some of the letters open the browser's settings
  // and tools.
  const EDITING_KEYS = /^([acvxyzbi]|Arrow.*|Backspace|Delete|Insert|Home|End|Enter)$/i;
  const EDITING_KEYS_WITH_SHIFT = /^([vz]|Arrow.*|Backspace|Home|End|Enter)$/i;
  const isBrowserKey = ({ key, altKey, ctrlKey, metaKey, shiftKey, target }: KeyboardEvent): boolean =>
    // Keyboards have keys of their own for browsers: "BrowserRefresh" would end the window.
    /^(F\d+|Browser\w+|New|Open|Close|Save|Find|Print|Help)$/.test(key) ||
    // The browser's task manager.
    (key === 'Escape' && shiftKey) ||
    (altKey && !ctrlKey && /^(Arrow(Left|Right)|Home)$/.test(key)) ||
    // On a Mac; elsewhere Alt with Ctrl types letters.
    (altKey && metaKey) ||
    ((ctrlKey || metaKey) &&
      !altKey &&
      // On a Mac they hide, minimise or close windows.
      !(metaKey && /^[hmw]$/.test(key)) &&
      !(shiftKey ? EDITING_KEYS_WITH_SHIFT : EDITING_KEYS).test(key) &&
      // Underlines in a text editor. Elsewhere it shows the page's source.
      !(/^u$/i.test(key) && (target as HTMLElement).isContentEditable));
  /** Keeps the browser from acting, but not the page: many listeners ignore events that somebody has dealt with. */
  const preventDefaultUnnoticed = (event: Event): void => {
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
  const preventWhen = <K extends keyof WindowEventMap>(
    type: K,
    isUnwanted: (event: WindowEventMap[K]) => boolean,
  ) =>
    addEventListener(type, event => isUnwanted(event) && preventDefaultUnnoticed(event), {
      capture: true,
      passive: false,
    });

  preventWhen('keydown', isBrowserKey);
  preventWhen('wheel', ({ ctrlKey }) => ctrlKey);
  preventWhen('contextmenu', () => true);
  const isOnLink = (event: Event) =>
    event.composedPath().some(element => /^(a|area)$/.test((element as Element).localName));
  const hasModifierKey = ({ ctrlKey, metaKey, shiftKey }: MouseEvent) => ctrlKey || metaKey || shiftKey;
  // With these keys held, a form is sent into a new window of the browser, also by Shift+Enter. So its button is pressed
  // again without them.
  const pressWithoutKeys = (event: MouseEvent) => {
    const path = event.composedPath() as Partial<HTMLButtonElement>[];
    const button = path.find(({ type, form }) => form && /^(submit|image)$/.test(type ?? ''));
    if (!button || !hasModifierKey(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    // Not at once: a button ignores a second click during the one that Enter has made.
    setTimeout(() => button.click!());
  };
  addEventListener('click', pressWithoutKeys, true);
  // With these keys held, and at the middle button, a link opens a window of the browser.
  preventWhen('click', event => hasModifierKey(event) && isOnLink(event));
  preventWhen('auxclick', isOnLink);
  // The buttons "back" and "forward" of a mouse.
  preventWhen('mouseup', ({ button }) => button > 2);
  /**
   * True while something of the page itself is dragged. The browser never opens that, so the page decides where it can be
   * dropped. A dragged picture, too, has the type "Files".
   */
  let isDragOfPage = false;
  const onDragStart = () => {
    isDragOfPage = true;
    // "dragend" doesn't come if the page has removed what was dragged, but no pointer moves during a drag.
    addEventListener('pointermove', onDragEnd, { capture: true, once: true });
  };
  const onDragEnd = () => {
    isDragOfPage = false;
  };
  addEventListener('dragstart', onDragStart, true);
  addEventListener('dragend', onDragEnd, true);
  /** A file field takes files, and a text field takes links. Anywhere else the browser would open them. */
  const wouldBrowserOpen = (event: DragEvent): boolean => {
    const types = event.dataTransfer?.types ?? [];
    const [target] = event.composedPath() as Partial<HTMLElement>[];
    if (isDragOfPage) return false;
    if (types.includes('Files')) return !target?.matches?.('input[type=file]:enabled');
    const isText = target?.isContentEditable || target?.matches?.('input, textarea');
    return types.includes('text/uri-list') && !isText;
  };
  preventWhen('dragover', wouldBrowserOpen);
  preventWhen('drop', wouldBrowserOpen);
}
