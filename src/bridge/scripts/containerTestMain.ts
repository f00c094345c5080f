/** Courseware under test: all it finds is the way to say that it has finished a step. */
import { port } from '../../shell/page';

Object.assign(globalThis, { hookFinished: (report: unknown) => port.send('hookFinished', report) });
