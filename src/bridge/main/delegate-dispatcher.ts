/**
 * Serves the calls of pages without isolation. They all use one channel: a message names the method, and an answer
 * names the asking window.
 */
import { actionReport } from '../../monitoring/reports/reports';
import { mayCall } from '../../network/rights';
import { windows } from '../../shell';
import type { MessageEvent, Window } from '../../shell/types';
import {
  type DelegateMessage,
  METHOD_OF_MAIN_PAGES,
  METHODS_OF_OTHER_PAGES,
} from '../../vocabulary/contracts/first-generation';
import { DacetClientInvokeMethod, PAYLOAD_RULES } from '../../vocabulary/first-generation';
import { DELEGATE_TEXTS } from './call-log';
import { unisolatedMethods } from './delegate-methods';
import type { PageCall } from './page-call';
import { runMethod } from './run-method';

type Method = DacetClientInvokeMethod;

const KNOWN_METHODS = new Set<string>(Object.values(DacetClientInvokeMethod));
const METHODS_WITH_ARGUMENT_LIST = new Set<string>(PAYLOAD_RULES.all);

export function dispatchCall(event: MessageEvent, message: DelegateMessage): void {
  if (!Array.isArray(message)) throw new TypeError('a call is a list');
  const [name, callerId] = message;
  if (!KNOWN_METHODS.has(name)) return;
  actionReport.mark('v1', name);
  const method = unisolatedMethods[name as Method];
  if (!method) return;
  const row = METHODS_OF_OTHER_PAGES[name as Method] ?? METHOD_OF_MAIN_PAGES;
  const args = argumentsOf(message);
  if (!mayCall(row, name, event, args)) return;
  void runMethod(name, method, createCall(event, callerId, args), DELEGATE_TEXTS);
}

function argumentsOf([name, , ...payload]: DelegateMessage): unknown[] {
  const [firstArgument] = payload;
  return METHODS_WITH_ARGUMENT_LIST.has(name) && Array.isArray(firstArgument) ? firstArgument : payload;
}

function createCall(event: MessageEvent, callerId: number | string, args: unknown[]): PageCall {
  return {
    event,
    callerId,
    args,
    get window() {
      const window = getListenerWindow(callerId);
      if (!window) throw new Error(`no window ${callerId}`);
      if (window !== event.window && !mayCall({ action: 'acting' }, `window ${callerId}`, event))
        throw new Error(`window ${callerId} is not the asking page's`);
      return window;
    },
    // Shared data gets no `fromid`: pages may store it again as they have read it, and the id would stay in it.
    answer: (name, value) =>
      event.reply(name, name === 'ReQuerySharedData' ? value : AssignCallBackData(callerId, value)),
  };
}

/** By its id, or by a part of its page's address. */
export function getListenerWindow(key: number | string): Window | undefined {
  if (typeof key === 'number') return windows.byId(key) ?? undefined;
  return key ? windows.all().find(window => window.page.url.includes(key)) : undefined;
}

/** Adds `fromid`, by which a page recognises its own answers. Values that aren't records stay as they are. */
export function AssignCallBackData(fromid: number | string, value: unknown): unknown {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value;
  return { ...value, fromid };
}
