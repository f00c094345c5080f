/** Runs in every frame: what a browser does by itself with keys, clicks and dropped files has no place in the client. */
export const WITHOUT_BROWSER_HABITS = `{ const __name = f => f; (${dropBrowserHabits})(); }`;

function dropBrowserHabits(): void {
  const editing = /^([acvxyzbiu]|Arrow.*|Backspace|Delete|Insert|Home|End|Enter)$/i;
  const isBrowserKey = ({ key, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean =>
    /^F\d+$/.test(key) ||
    (altKey && !ctrlKey && /^(Arrow(Left|Right)|Home)$/.test(key)) ||
    ((ctrlKey || metaKey) && !altKey && !editing.test(key));
  const refuse = <K extends keyof WindowEventMap>(type: K, isMeant: (event: WindowEventMap[K]) => boolean) =>
    addEventListener(type, event => isMeant(event) && event.preventDefault(), {
      capture: true,
      passive: false,
    });

  refuse('keydown', isBrowserKey);
  refuse('wheel', ({ ctrlKey }) => ctrlKey);
  refuse('contextmenu', () => true);
  // The buttons "back" and "forward" of a mouse.
  refuse('mouseup', ({ button }) => button > 2);
  const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false;
  refuse('dragover', hasFiles);
  refuse('drop', hasFiles);
}
