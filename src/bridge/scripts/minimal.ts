/** Update pages and the picture shown while an older classroom opens: they read the configuration and call nothing. */
import { port } from '../../shell/page';

Object.assign(globalThis, { EV2Client: { appConfig: port.start.runtimeConfig } });
