import type { PagePort } from '../../shell/page';
import { HOST_WINDOW_CHANNEL } from '../../vocabulary/first-generation';

/** The window that shows the page; for a view, the window it lies in. */
export interface HostWindow {
  readonly id: number;
  close(): void;
  on(event: string, listener: () => void): void;
}

export function createHostWindow(port: Pick<PagePort, 'windowId' | 'send' | 'on'>): HostWindow {
  let isFollowing = false;
  return {
    id: port.windowId,
    close: () => port.send(HOST_WINDOW_CHANNEL.close),
    on: (event, listener) => {
      port.on(HOST_WINDOW_CHANNEL.event, (happened: string) => {
        if (happened === event) listener();
      });
      if (!isFollowing) port.send(HOST_WINDOW_CHANNEL.follow);
      isFollowing = true;
    },
  };
}
