/** Courseware under test: all it finds is the way to say that it has finished a step. */
import { port } from '../../shell/page';
import type { containerMessages, HookReport } from '../../vocabulary/contracts/second-generation';
import { typedPort } from '../page/typed-port';

const { send } = typedPort<typeof containerMessages>(port);

Object.assign(globalThis, { hookFinished: (report: HookReport) => send('hookFinished', report) });
