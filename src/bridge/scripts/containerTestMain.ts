/** Courseware under test. It gets only `hookFinished`, to report that it has finished a hook. */
import { port } from '../../shell/page';
import type { containerMessages, HookReport } from '../../vocabulary/contracts/second-generation';
import { toTypedPort } from '../page/typed-port';

const { send } = toTypedPort<typeof containerMessages>(port);

Object.assign(globalThis, { hookFinished: (report: HookReport) => send('hookFinished', report) });
