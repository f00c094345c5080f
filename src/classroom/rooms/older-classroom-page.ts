/** What the host inserts into the page of the older web classroom; none of it is part of the page. */

/** The window has no frame: the lesson's name moves it. */
export const DRAG_STYLE = `.lesson-name { -webkit-app-region: drag; }
.win-header, .header-bg, header .left, .win-header .operate-item, .win-header .left,
#playerToolTopbar .lesson-name { -webkit-app-region: no-drag; }`;

/** One kind of room stacks its elements so that the lesson's controls end below the others. */
export const FLAT_STYLE = '* { z-index: 0; }';
export const hasFlatStyle = (address: string) => address.indexOf('xq-live/live-room') > 0;

/** The page's own buttons fill the screen; the window follows. */
export const FULL_SCREEN_SCRIPT = `(() => {
  const toggle = () =>
    document.fullscreenElement ? document.exitFullscreen() : document.documentElement.requestFullscreen();
  for (const selector of ['.kelt-enlarge', '.full-screen', '#playerFullScreenBtn']) {
    document.querySelector(selector)?.addEventListener('click', toggle, true);
  }
})()`;
