/** The older update page: the configuration, and the update flow's own channels. */
import { port } from '../../shell/page';
import { IUpdateViewChannel } from '../../vocabulary/update';

const channels: readonly string[] = Object.values(IUpdateViewChannel);

Object.assign(globalThis, {
  EV2Client: { appConfig: port.startValues.runtimeConfig },
  updateFlow: {
    send(channel: string, value?: unknown) {
      if (channels.includes(channel)) port.send(channel, value);
    },
    on(channel: string, listener: (value: unknown) => void) {
      if (channels.includes(channel)) port.on(channel, listener);
    },
  },
});
