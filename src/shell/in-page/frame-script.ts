import { KEEP_PACE } from './animation-frames';
import { WITHOUT_BROWSER_HABITS } from './browser-habits';
import { GUARD_FOCUS } from './focus-guard';
import { RETURN_FOCUS } from './focus-return';
import { NAVIGATE_FRAMES } from './frame-navigation';
import { FULL_SCREEN_EXITS } from './full-screen';
import { BRING_IDLE_TIME } from './idle-time';
import { OBSERVE_AHEAD } from './intersection-observer';
import { withLastingListeners } from './lasting-listeners';
import { LOAD_WHEN_NEAR } from './lazy-loading';
import { FOLLOW_MOUSE } from './pressed-mouse';
import { RESUME_SOUNDS } from './sounds';
import { REPLACE_TOP } from './top-window';
import { FIRE_UNLOAD } from './unload';
import { FOLLOW_VISIBILITY } from './visibility';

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
    BRING_IDLE_TIME,
    FIRE_UNLOAD,
    FOLLOW_MOUSE,
    FOLLOW_VISIBILITY,
    FULL_SCREEN_EXITS,
    GUARD_FOCUS,
    KEEP_PACE,
    LOAD_WHEN_NEAR,
    NAVIGATE_FRAMES,
    OBSERVE_AHEAD,
    REPLACE_TOP,
    RESUME_SOUNDS,
    RETURN_FOCUS,
    WITHOUT_BROWSER_HABITS,
  ].join(''),
);
