/**
 * Keeps what a script listens to in its window. `document.open()`, by which many players and text editors write a frame,
 * takes all listeners away, also those of the client.
 */
export const withLastingListeners = (script: string): string =>
  // The development runner wraps functions in calls of `__name`, which pages don't have.
  `{ const __name = f => f; (${keepListeners})(function (addEventListener) { ${script} }); }`;

function keepListeners(run: (listen: typeof addEventListener) => void): void {
  const { addEventListener } = window;
  const kept: Parameters<typeof addEventListener>[] = [];
  let isFirstRun = true;
  run((...listener: Parameters<typeof addEventListener>) => {
    addEventListener(...listener);
    if (isFirstRun) kept.push(listener);
  });
  isFirstRun = false;

  const { prototype } = Document;
  // In a page that has loaded, `write` does the same before it writes.
  for (const name of ['open', 'write', 'writeln'] as const) {
    const change: (...args: never[]) => unknown = prototype[name];
    Object.assign(prototype, {
      [name](this: Document, ...args: never[]) {
        const result = change.apply(this, args);
        // The browser ignores those that are still there.
        for (const listener of kept) addEventListener(...listener);
        return result;
      },
    });
  }
}
