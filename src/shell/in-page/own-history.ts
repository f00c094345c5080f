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
export const OWN_HISTORY = scriptOf(keepOwnHistory, HISTORY_BINDING);

/** Runs in the page: uses nothing from this module but types. */
function keepOwnHistory(binding: string): void {
  const scope = globalThis as unknown as Record<string, (text: string) => void>;
  const carry = scope[binding];
  delete scope[binding];
  const isNested = parent !== top && parent !== window;
  if (!carry || window === top || isNested) return;

  const { stringify } = JSON;
  const tell = (step: HistoryStep) => carry(stringify(step));
  const now = () => ({ url: location.href, state: history.state, left: 0, top: 0 });
  const places = [now()];
  let at = 0;
  let added = 0;
  const noteScrolling = () => Object.assign(places[at]!, { left: scrollX, top: scrollY });
  type Navigating = Event & { navigationType: string; destination: { sameDocument: boolean } };
  const { navigation, scheduler } = window as unknown as {
    navigation: EventTarget;
    scheduler: { postTask(task: () => void, options: { priority: string }): Promise<void> };
  };
  const replaceState = history.replaceState.bind(history);
  const later = setTimeout.bind(window);
  /** True while the page is told of a step back that a nested frame has made in the history of the whole window. */
  let isTakenBack = false;
  for (const type of ['popstate', 'hashchange'])
    addEventListener(type, event => event.isTrusted && isTakenBack && event.stopImmediatePropagation(), true);
  navigation.addEventListener('currententrychange', event => {
    const { navigationType } = event as Navigating;
    if (navigationType === 'traverse') {
      isTakenBack = true;
      later(() => {
        isTakenBack = false;
      }, 50);
      return replaceState(places[at]!.state, '', places[at]!.url);
    }
    const isNew = navigationType === 'push';
    if (isNew) {
      noteScrolling();
      at += 1;
      added += 1;
    }
    places.splice(at, isNew ? places.length : 1, now());
    tell({ is: isNew ? 'new' : 'replaced', url: location.href });
  });
  navigation.addEventListener('navigate', event => {
    const { navigationType, destination } = event as Navigating;
    if (!destination.sameDocument) tell({ is: 'leaving', replaces: navigationType === 'replace' });
  });

  /** Counts from where the page was when it asked: a link to "#" that calls `back()` adds a place right after that. */
  const step = (asked: number, addedBefore: number) => {
    const distance = asked + addedBefore - added;
    const place = places[at + distance];
    if (distance < 0) tell({ is: 'back', steps: -distance, leaves: !place });
    if (!place || distance === 0) return;
    for (const { url } of places.slice(at + 1, at + distance + 1)) tell({ is: 'new', url });
    const { href: oldURL, hash } = location;
    noteScrolling();
    at += distance;
    replaceState(place.state, '', place.url);
    dispatchEvent(new PopStateEvent('popstate', { state: history.state }));
    const scrollBack = () => {
      if (history.scrollRestoration === 'auto') scrollTo({ ...place, behavior: 'instant' });
    };
    // The page has drawn its old list by then, but its later tasks may still scroll elsewhere.
    void scheduler.postTask(scrollBack, { priority: 'user-blocking' });
    if (location.hash !== hash) {
      dispatchEvent(new HashChangeEvent('hashchange', { oldURL, newURL: place.url }));
    }
  };
  Object.assign(History.prototype, {
    // Many pages write `go('-1')`.
    go: (distance = 0) => void (distance ? later(step, 0, Number(distance), added) : location.reload()),
    back: () => void later(step, 0, -1, added),
    forward: () => void later(step, 0, 1, added),
  });
}
