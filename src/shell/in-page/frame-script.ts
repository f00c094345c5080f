import { ANIMATION_FRAMES_SCRIPT } from './animation-frames';
import { BROWSER_HABITS_SCRIPT } from './browser-habits';
import { FOCUS_GUARD_SCRIPT } from './focus-guard';
import { FOCUS_RETURN_SCRIPT } from './focus-return';
import { FRAME_NAVIGATION_SCRIPT } from './frame-navigation';
import { FULL_SCREEN_EXITS_SCRIPT } from './full-screen';
import { IDLE_TIME_SCRIPT } from './idle-time';
import { INTERSECTION_OBSERVER_SCRIPT } from './intersection-observer';
import { withLastingListeners } from './lasting-listeners';
import { LAZY_LOADING_SCRIPT } from './lazy-loading';
import { PRESSED_MOUSE_SCRIPT } from './pressed-mouse';
import { SOUNDS_SCRIPT } from './sounds';
import { TOP_WINDOW_SCRIPT } from './top-window';
import { UNLOAD_SCRIPT } from './unload';
import { VISIBILITY_SCRIPT } from './visibility';

/**
 * Runs in every frame before its page's own scripts. To the browser each page is a frame of the host page. These scripts
 * make up for what a page would have in a window of its own, and take away what only belongs into a browser. Each says what
 * pages need it for. They don't depend on each other's order, but run before the port, which hides `parent` from the page.
 *
 * A script can outlive its document. If the page around reaches into a new frame while its page is on the way, the browser
 * starts the scripts in the frame's first, empty document. It keeps that window, with globals and listeners, for the next
 * document, and doesn't start them again. So a script looks up what belongs to a document (`document`, `origin`) each time it
 * needs it, and begins with each document through `forEachDocument` what it has to begin there.
 */
export const FRAME_SCRIPT = withLastingListeners(
  [
    IDLE_TIME_SCRIPT,
    UNLOAD_SCRIPT,
    PRESSED_MOUSE_SCRIPT,
    VISIBILITY_SCRIPT,
    FULL_SCREEN_EXITS_SCRIPT,
    FOCUS_GUARD_SCRIPT,
    ANIMATION_FRAMES_SCRIPT,
    LAZY_LOADING_SCRIPT,
    FRAME_NAVIGATION_SCRIPT,
    INTERSECTION_OBSERVER_SCRIPT,
    TOP_WINDOW_SCRIPT,
    SOUNDS_SCRIPT,
    FOCUS_RETURN_SCRIPT,
    BROWSER_HABITS_SCRIPT,
  ].join(''),
);
