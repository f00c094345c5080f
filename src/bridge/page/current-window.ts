import type { PagePort } from '../../shell/page';
import type { HostWindowPushes, hostWindowMessages } from '../../vocabulary/contracts/first-generation';
import type { Listener } from './reply-routing';
import type { TypedPort } from './typed-port';

/** The window that shows the page; for a view, the window it lies in. */
export interface HostWindow {
  readonly id: number;
  close(): void;
  on(event: string, listener: () => void): void;
}

type WindowPort = Pick<PagePort, 'windowId'> &
  Pick<TypedPort<typeof hostWindowMessages>, 'send'> & {
    on(name: keyof HostWindowPushes, listener: Listener): void;
  };

export function createHostWindow(port: WindowPort): HostWindow {
  let hasSubscribed = false;
  return {
    id: port.windowId,
    close: () => port.send('beforeClass:close'),
    on: (event, listener) => {
      port.on('bwEvent', emittedEvent => {
        if (emittedEvent === event) listener();
      });
      if (!hasSubscribed) port.send('beforeClass:follow');
      hasSubscribed = true;
    },
  };
}
