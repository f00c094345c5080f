/** What the client puts into the page of the older web classroom; none of it is part of the page. */

/** The window has no frame: the lesson's name moves it. */
export const DRAG_STYLE = `.lesson-name { -webkit-app-region: drag; touch-action: none; }
.win-header, .header-bg, header .left, .win-header .operate-item, .win-header .left,
#playerToolTopbar .lesson-name { -webkit-app-region: no-drag; }`;

/** For one kind of room, in which other elements would cover the lesson's controls. */
export const FLAT_STYLE = '* { z-index: 0; }';
export const needsFlatStyle = (address: string) => address.indexOf('xq-live/live-room') > 0;

/** Makes the page's own buttons switch its document to full screen and back. The window follows. */
export const FULL_SCREEN_SCRIPT = `(() => {
  const toggle = () =>
    document.fullscreenElement ? document.exitFullscreen() : document.documentElement.requestFullscreen();
  for (const selector of ['.kelt-enlarge', '.full-screen', '#playerFullScreenBtn']) {
    document.querySelector(selector)?.addEventListener('click', toggle, true);
  }
})()`;
