/** The host object of a practice game over the home page. */

import type { PagePort } from '../../shell/page';
import type { beforeClassRequests } from '../../vocabulary/contracts/before-class-views';
import type { HookReport, ProxiedForm } from '../../vocabulary/contracts/second-generation';
import { PageEventsCenter } from './events-center';
import { createGameAudio } from './game-audio';
import { sendPluginAction } from './home-plugin-actions';
import { logcat } from './logcat';
import type { PluginAction } from './plugin-relay';
import {
  createFileReader,
  createProxyRequest,
  logFormRequest,
  requestWithFallback,
} from './room/forgiving-requests';
import { toTypedPort } from './typed-port';

export type GameClient = ReturnType<typeof createGameClient>;

export function createGameClient(port: PagePort) {
  const loggingPort = createLoggingPort(port);
  const events = new PageEventsCenter(loggingPort);
  const { request } = toTypedPort<typeof beforeClassRequests>(loggingPort);
  const callH5PluginAction: PluginAction = (action, params, callback) => {
    console.warn('[callH5PluginAction]', action, params);
    console.log('HACK_H5Plugin_SEND_EVENT : ', action);
    // An action may answer more than once: for a sound, when it begins and when it has ended.
    sendPluginAction(events, port, { action, params }, callback, false);
  };
  return {
    openContextBridge: true,
    __browserWindowId__: new URLSearchParams(location.search).get('parentID') ?? '',
    __container__: 'browserView',
    invokeMethod: {
      /** The game has finished a step of its life. */
      hookFinished: (report?: HookReport) => request('PC_BEFORECLASS_V2:hookFinished', report ?? {}),
      logcat,
      httpRequst: (options: ProxiedForm) =>
        requestWithFallback('httpRequst代理请求失败', undefined, async () => {
          const answer = await request('PC_BEFORECLASS_V2:HttpRequest', options);
          logFormRequest(options, answer);
          return answer;
        }),
      core_httpRequest: createProxyRequest(options => request('PC_BEFORECLASS_V2:CoreHttpRequest', options)),
      fileReader: createFileReader('fileReader error ', file =>
        request('PC_BEFORECLASS_V2:FileReader', file),
      ),
      AssetsCheck: ({ path }: { path: string }) =>
        requestWithFallback('【logcat action】 assertCheck', true, async () => {
          const [folder] = await request('PC_BEFORECLASS_V2:AssetsCheck', path);
          console.log(
            `【logcat action】 AssetsCheck: path=${path} \n${JSON.stringify(folder?.children ?? {})}`,
          );
          return true;
        }),
      ...createGameAudio(),
      callH5PluginAction,
    },
  };
}

/** Logs all calls of a game to its console, which the client records. A call that can't be sent is only logged. */
function createLoggingPort(port: PagePort): PagePort {
  const withLog =
    <Args extends [string, ...unknown[]], Answer>(operation: string, run: (...args: Args) => Answer) =>
    (...args: Args): Answer => {
      console.warn(`ipcrender before calling ${operation} channel=${args[0]}`);
      try {
        return run(...args);
      } catch (error) {
        console.error(`ipcrender calling error ${operation}`, ...args, error);
        console.warn(`ipcrender after calling ${operation}`);
        return undefined as Answer;
      }
    };
  return { ...port, send: withLog('send', port.send), request: withLog('invoke', port.request) };
}
