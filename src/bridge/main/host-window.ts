/** Lets a page close the window that it lies in, and tells the page when the window is shown and hidden. */
import { windowAdapter } from '../../home/window-adapter';
import { serve } from '../../network/serve-channels';
import type { MessageEvent, Messages, Page } from '../../shell/types';
import type { PushTarget } from '../../vocabulary/contracts/channel';
import { type HostWindowPushes, hostWindowMessages } from '../../vocabulary/contracts/first-generation';

export function serveHostWindow(channels: Pick<Messages, 'on'>): void {
  serve(channels, hostWindowMessages, {
    'beforeClass:close': ({ window }) => window?.close(),
    'beforeClass:follow': follow,
  });
}

const followers = new WeakSet<Page>();
const notify = (page: PushTarget<HostWindowPushes>, eventName: 'show' | 'hide') =>
  page.send('bwEvent', eventName);

function follow({ page, window }: MessageEvent): void {
  // The home page hears the same events from `home-window.ts`.
  if (!window || followers.has(page) || page === windowAdapter.beforeClassMainWindow()?.page) return;
  followers.add(page);
  for (const name of ['show', 'hide'] as const) {
    const unsubscribe = window.on(name, () => notify(page, name));
    page.once('destroyed', unsubscribe);
  }
}
