/** The page of the debug window. It sends messages through `QCefClient`, and requests through `JSBridge`. */
import { port } from '../../shell/page';
import type { DebugPlace, debugToolChannels } from '../../vocabulary/contracts/devtools';
import { toTypedPort } from '../page/typed-port';
import './shell-page';

const { request, send } = toTypedPort<typeof debugToolChannels>(port);

Object.assign(globalThis, {
  JSBridge: {
    getNowBV: () => request('debugTool/getNowBV'),
    getNowBW: () => request('debugTool/getNowBW'),
    toggleNowWin: () => request('debugTool/toggleNowWin'),
    toggleBV: (id: number) => request('debugTool/toggleBV', id),
    openPath: (place: DebugPlace) => request('debugTool/openPath', place),
    closeSelf: () => send('debugTool/closeSelf'),
  },
});
