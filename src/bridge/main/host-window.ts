/** What a page has of the window it lies in: it can close it, and hears when it is shown and hidden. */

import { beforeClassBvManager, windowAdapter } from '../../home';
import { isServicePage, logRefusal } from '../../network/trusted-senders';
import type { MessageEvent, Messages, Page } from '../../shell/types';
import { BEFORE_BROWSERVIEW_TYPE, BEFORE_EVENT_NAME } from '../../vocabulary';
import { HOST_WINDOW_CHANNEL } from '../../vocabulary/first-generation';

export function serveHostWindow(channels: Pick<Messages, 'on'>): void {
  serve(channels, HOST_WINDOW_CHANNEL.close, ({ window }) => window?.close());
  serve(channels, HOST_WINDOW_CHANNEL.follow, follow);
  serve(channels, BEFORE_EVENT_NAME.CLOSE_BV, closeViews);
}

function serve(
  channels: Pick<Messages, 'on'>,
  channel: string,
  listener: (event: MessageEvent) => void,
): void {
  channels.on(channel, event => {
    if (isServicePage(event)) listener(event);
    else logRefusal(channel, event);
  });
}

const following = new WeakSet<Page>();

function follow({ page, window }: MessageEvent): void {
  // The home window tells its own page by itself.
  if (!window || following.has(page) || page === windowAdapter.beforeClassMainWindow()?.page) return;
  following.add(page);
  for (const name of ['show', 'hide'] as const) {
    const stop = window.on(name, () => page.send(HOST_WINDOW_CHANNEL.event, name));
    page.once('destroyed', stop);
  }
}

/** The web pages that were opened over the home page, topmost first. */
function closeViews(): void {
  const views = beforeClassBvManager.getAllBrowserViewsByType(BEFORE_BROWSERVIEW_TYPE.COMMON_BV);
  for (const { id } of views.reverse()) void beforeClassBvManager.destroyBrowserView(id);
}
