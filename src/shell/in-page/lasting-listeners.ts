/**
 * Keeps what a script listens to in its window. `document.open()`, by which many players and text editors write a frame,
 * takes all listeners away, also those of the client.
 */
export const withLastingListeners = (script: string): string =>
  // The development runner wraps functions in calls of `__name`, which pages don't have.
  `{ const __name = f => f; (${keepListeners})(function (addEventListener) { ${script} }); }`;

function keepListeners(run: (listen: typeof addEventListener) => void): void {
  const { addEventListener } = window;
  const firstListeners: Parameters<typeof addEventListener>[] = [];
  let isStarting = true;
  run((...listenerArguments: Parameters<typeof addEventListener>) => {
    addEventListener(...listenerArguments);
    if (isStarting) firstListeners.push(listenerArguments);
  });
  isStarting = false;

  const { prototype } = Document;
  const { open, write } = prototype;
  const listenAgain = () => {
    // The browser ignores listeners that are still there.
    for (const listener of firstListeners) addEventListener(...listener);
  };
  prototype.open = function (...args: never[]) {
    const result = Reflect.apply(open, this, args);
    listenAgain();
    return result;
  };
  for (const name of ['write', 'writeln'] as const) {
    const writeText = prototype[name];
    prototype[name] = function (...texts) {
      // In a page that has loaded, `write` does the same as `open` first. An empty text has it do so before a script of the
      // page is written, whose listeners would else come first.
      write.call(this, '');
      if (!document.documentElement) listenAgain();
      writeText.apply(this, texts);
    };
  }
}
