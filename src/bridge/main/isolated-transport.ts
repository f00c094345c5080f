/** Calls of isolated pages: every method has its own channel, and all of them are about the home window. */

import { windowAdapter } from '../../home';
import { isTrusted, logRefusal } from '../../network/trusted-senders';
import type { MessageEvent, Messages } from '../../shell/types';
import { encryptInvokeMethod, type IsolatedMethod } from '../../vocabulary/first-generation';
import { ISOLATED_TEXTS } from './call-log';
import { isolatedMethods } from './isolated-methods';
import { type PageCall, type PageMethod, waitsForAnswer, withoutCallbackRecord } from './page-call';
import { runMethod } from './run-method';

/** Run also when the page waits for an answer on the same channel. */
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
  for (const [name, method] of Object.entries(isolatedMethods)) invokeMethodProxy(channels, name, method);
}

function invokeMethodProxy(channels: Pick<Messages, 'on'>, name: string, method: PageMethod): void {
  const channel = encryptInvokeMethod(name);
  channels.on(channel, (event, sent: unknown) => {
    if (!isTrusted(event)) return logRefusal(channel, event);
    const args = Array.isArray(sent) ? sent : [];
    if (waitsForAnswer(args) && !NEVER_ECHOED.has(name)) event.reply(channel, sent);
    else void runMethod(name, method, createCall(event, withoutCallbackRecord(args)), ISOLATED_TEXTS);
  });
}

function createCall(event: MessageEvent, args: unknown[]): PageCall {
  return {
    event,
    args,
    get asker() {
      return this.window.id;
    },
    get window() {
      const home = windowAdapter.beforeClassMainWindow();
      if (!home) throw new Error('there is no home window');
      return home;
    },
    answer: (name, value) => event.reply(encryptInvokeMethod(name), value),
  };
}
