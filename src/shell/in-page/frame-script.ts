import { KEEP_PACE } from './animation';
import { WITHOUT_BROWSER_HABITS } from './browser-habits';
import { NAVIGATE_FRAMES } from './frame-navigation';
import { FULL_SCREEN_EXITS } from './full-screen';
import { BRING_IDLE_TIME } from './idle-time';
import { OBSERVE_AHEAD } from './intersection-observer';
import { withLastingListeners } from './lasting-listeners';
import { LOAD_WHEN_NEAR } from './lazy-loading';
import { FOLLOW_MOUSE } from './mouse';
import { RESUME_SOUNDS } from './sounds';
import { REPLACE_TOP } from './top-window';
import { LEAVE_TYPING } from './typing';
import { KEEP_TYPING_PLACE } from './typing-place';
import { FIRE_UNLOAD } from './unload';
import { FOLLOW_VISIBILITY } from './visibility';

/**
 * Runs in every frame before its page's own scripts. To the browser each page is a frame of the host page. These scripts
 * make up for what a page would have in a window of its own, and take away what only belongs into a browser.
 *
 * A script can outlive its document. If the page around reaches into a new frame while its page is on the way, the browser
 * starts the scripts in the frame's first, empty document. It keeps that window, with globals and listeners, for the next
 * document, and doesn't start them again. So a script looks up what belongs to a document (`document`, `origin`) each time it
 * needs it, and begins with each document through `forEachDocument` what it has to begin there.
 */
export const FRAME_SCRIPT = withLastingListeners(
  [
    WITHOUT_BROWSER_HABITS,
    BRING_IDLE_TIME,
    FOLLOW_MOUSE,
    FOLLOW_VISIBILITY,
    FULL_SCREEN_EXITS,
    KEEP_PACE,
    KEEP_TYPING_PLACE,
    LEAVE_TYPING,
    LOAD_WHEN_NEAR,
    NAVIGATE_FRAMES,
    OBSERVE_AHEAD,
    REPLACE_TOP,
    RESUME_SOUNDS,
    FIRE_UNLOAD,
  ].join(''),
);
