import { scriptOf } from '../tools/script-of';

/** What a page's history tells the shell; addresses in the engine's form. */
export type HistoryStep =
  | { is: 'new' | 'replaced'; url: string }
  /** To another document. After a redirect by script it `replaces` this one. */
  | { is: 'leaving'; replaces: boolean }
  /** `leaves`: beyond the page's document. */
  | { is: 'back'; steps: number; leaves: boolean };

export const HISTORY_BINDING = 'velmoraHistory';
/**
 * Gives every page a history of its own. The engine keeps one history for all frames of a window, so a page that goes
 * back could navigate the views above it instead of itself. This script does steps within the document itself; the
 * shell does those that leave the document.
 */
export const OWN_HISTORY_SCRIPT = scriptOf(keepOwnHistory, HISTORY_BINDING);

/** Runs in the page: uses nothing from this module but types. */
function keepOwnHistory(bindingName: string): void {
  const scope = globalThis as unknown as Record<string, (text: string) => void>;
  const sendToShell = scope[bindingName];
  delete scope[bindingName];
  const isNested = parent !== top && parent !== window;
  if (!sendToShell || window === top || isNested) return;

  const { stringify } = JSON;
  const report = (step: HistoryStep) => sendToShell(stringify(step));
  const readCurrentEntry = () => ({ url: location.href, state: history.state, left: 0, top: 0 });
  const entries = [readCurrentEntry()];
  let currentIndex = 0;
  let addedCount = 0;
  const saveScrollPosition = () => Object.assign(entries[currentIndex]!, { left: scrollX, top: scrollY });
  type NavigationEvent = Event & { navigationType: string; destination: { sameDocument: boolean } };
  const { navigation, scheduler } = window as unknown as {
    navigation: EventTarget;
    scheduler: { postTask(task: () => void, options: { priority: string }): Promise<void> };
  };
  const replaceState = history.replaceState.bind(history);
  const { setTimeout } = window;
  /** True while the page is told of a step back that a nested frame has made in the history of the whole window. */
  let isStepOfNestedFrame = false;
  for (const type of ['popstate', 'hashchange'])
    addEventListener(
      type,
      event => event.isTrusted && isStepOfNestedFrame && event.stopImmediatePropagation(),
      true,
    );
  navigation.addEventListener('currententrychange', event => {
    const { navigationType } = event as NavigationEvent;
    if (navigationType === 'traverse') {
      isStepOfNestedFrame = true;
      setTimeout(() => {
        isStepOfNestedFrame = false;
      }, 50);
      return replaceState(entries[currentIndex]!.state, '', entries[currentIndex]!.url);
    }
    const isNew = navigationType === 'push';
    if (isNew) {
      saveScrollPosition();
      currentIndex += 1;
      addedCount += 1;
    }
    entries.splice(currentIndex, isNew ? entries.length : 1, readCurrentEntry());
    report({ is: isNew ? 'new' : 'replaced', url: location.href });
  });
  navigation.addEventListener('navigate', event => {
    const { navigationType, destination } = event as NavigationEvent;
    if (!destination.sameDocument) report({ is: 'leaving', replaces: navigationType === 'replace' });
  });

  /**
   * Counts from where the page was when it called. A link to "#" that calls `back()` adds an entry right after that, so
   * `addedCountAtCall` is the number of added entries at the call.
   */
  const go = (requestedDistance: number, addedCountAtCall: number) => {
    const distance = requestedDistance - (addedCount - addedCountAtCall);
    const entry = entries[currentIndex + distance];
    if (distance < 0) report({ is: 'back', steps: -distance, leaves: !entry });
    if (!entry || distance === 0) return;
    for (const { url } of entries.slice(currentIndex + 1, currentIndex + distance + 1))
      report({ is: 'new', url });
    const { href: oldURL, hash } = location;
    saveScrollPosition();
    currentIndex += distance;
    replaceState(entry.state, '', entry.url);
    dispatchEvent(new PopStateEvent('popstate', { state: history.state }));
    const scrollBack = () => {
      if (history.scrollRestoration === 'auto') scrollTo({ ...entry, behavior: 'instant' });
    };
    // The page has drawn its old list by then, but its later tasks may still scroll elsewhere.
    void scheduler.postTask(scrollBack, { priority: 'user-blocking' });
    if (location.hash !== hash) {
      dispatchEvent(new HashChangeEvent('hashchange', { oldURL, newURL: entry.url }));
    }
  };
  Object.assign(History.prototype, {
    // Many pages write `go('-1')`.
    go: (distance = 0) =>
      void (distance ? setTimeout(go, 0, Number(distance), addedCount) : location.reload()),
    back: () => void setTimeout(go, 0, -1, addedCount),
    forward: () => void setTimeout(go, 0, 1, addedCount),
  });
}
