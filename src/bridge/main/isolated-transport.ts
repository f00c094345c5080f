/** Calls of isolated pages: every method has its own channel, and all of them are about the home window. */

import { windowAdapter } from '../../home/window-adapter';
import { actionReport } from '../../monitoring/reports/reports';
import { serve } from '../../network/serve-channels';
import type { MessageEvent, Messages } from '../../shell/types';
import { prefixed } from '../../vocabulary/contracts/channel';
import { isolatedCall, isolatedLoadFailure } from '../../vocabulary/contracts/first-generation';
import { encryptInvokeMethod, type IsolatedMethod } from '../../vocabulary/first-generation';
import { tableOf } from '../../vocabulary/table';
import { ISOLATED_TEXTS } from './call-log';
import { isolatedMethods } from './isolated-methods';
import { type PageCall, type PageMethod, waitsForAnswer, withoutCallbackRecord } from './page-call';
import { runMethod } from './run-method';

/** Methods that run even if the page passes a callback. The other methods then only send the page its arguments back. */
const NEVER_ECHOED = new Set<string>([
  'OpenUrl',
  'IsGoclassRoom',
  'GetPCPathConfig',
  'GetChildrenPath',
  'FileReader',
  'FileWriter',
  'FileDelete',
  'PathChildren',
] satisfies IsolatedMethod[]);

export function serveIsolatedMethods(channels: Pick<Messages, 'on'>): void {
  const names = Object.keys(isolatedMethods) as IsolatedMethod[];
  serve(
    channels,
    prefixed(
      'invoke_',
      tableOf(names, name => (name === 'AppLoadFail' ? isolatedLoadFailure : isolatedCall)),
    ),
    prefixed(
      'invoke_',
      tableOf(names, name => invokeMethodProxy(name, isolatedMethods[name]!)),
    ),
  );
}

const invokeMethodProxy =
  (name: IsolatedMethod, method: PageMethod) => (event: MessageEvent, payload: unknown) => {
    actionReport.mark('v1', name);
    const args = Array.isArray(payload) ? payload : [];
    if (waitsForAnswer(args) && !NEVER_ECHOED.has(name)) event.reply(encryptInvokeMethod(name), payload);
    else void runMethod(name, method, createCall(event, withoutCallbackRecord(args)), ISOLATED_TEXTS);
  };

function createCall(event: MessageEvent, args: unknown[]): PageCall {
  return {
    event,
    args,
    get callerId() {
      return this.window.id;
    },
    get window() {
      const homeWindow = windowAdapter.beforeClassMainWindow();
      if (!homeWindow) throw new Error('there is no home window');
      return homeWindow;
    },
    answer: (name, value) => event.reply(encryptInvokeMethod(name), value),
  };
}
