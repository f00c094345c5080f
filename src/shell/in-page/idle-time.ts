import { scriptOf } from '../tools/script-of';

/**
 * Runs in every frame. In a frame of another site than the page around it, the browser sometimes answers
 * `requestIdleCallback` only when the next picture is drawn. A page at rest draws none, and so would never do what it has
 * put off. (With a time limit instead, such work would also interrupt busy pages.)
 */
export const IDLE_TIME_SCRIPT = scriptOf(bringIdleTime);

function bringIdleTime(): void {
  // Taken before frameworks replace them, which would do work of their own after each call.
  const { requestIdleCallback, requestAnimationFrame: requestPicture, setTimeout } = window;
  window.requestIdleCallback = (callback, options) => {
    // How many pictures may still be drawn for it. After the first ones no time may be left, because the page or the computer is
    // busy. Without an end, this would go on for ever after a callback that the page has cancelled.
    let picturesLeft = 100;
    const drawSoon = () => {
      picturesLeft -= 1;
      setTimeout(() => picturesLeft > 0 && requestPicture(drawSoon), 100);
    };
    drawSoon();
    return requestIdleCallback(deadline => {
      picturesLeft = 0;
      callback(deadline);
    }, options);
  };
}
