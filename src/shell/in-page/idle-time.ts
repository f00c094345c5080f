import { scriptOf } from '../tools/script-of';

/**
 * Runs in every frame. In a frame of another site than the page around it, the browser sometimes answers
 * `requestIdleCallback` only when the next picture is drawn. A page at rest draws none, and so would never do what it has
 * put off. (With a time limit instead, such work would also interrupt busy pages.)
 */
export const IDLE_TIME_SCRIPT = scriptOf(ensureIdleCallbacks);

function ensureIdleCallbacks(): void {
  // Taken before frameworks replace them, which would do work of their own after each call.
  const { requestIdleCallback, requestAnimationFrame: requestFrame, setTimeout } = window;
  window.requestIdleCallback = (callback, options) => {
    // How many pictures may still be drawn for it. After the first ones no time may be left, because the page or the computer is
    // busy. Without an end, this would go on for ever after a callback that the page has cancelled.
    let framesLeft = 100;
    const drawSoon = () => {
      framesLeft -= 1;
      setTimeout(() => framesLeft > 0 && requestFrame(drawSoon), 100);
    };
    drawSoon();
    return requestIdleCallback(deadline => {
      framesLeft = 0;
      callback(deadline);
    }, options);
  };
}
