import { afterEach, expect, test, vi } from 'vitest';
import type { Channels } from '../../src/vocabulary/contracts/channel';
import { hostObjects } from './host-objects';
import { ShellPageBridge } from './shell-page-bridge';

function stubHost() {
  const listeners = new Map<string, ((event: unknown, value: unknown) => void)[]>();
  const calls: [string, ...unknown[]][] = [];
  hostObjects.QCefClient = {
    addEventListener: (channel, listener) =>
      void listeners.set(channel, [...(listeners.get(channel) ?? []), listener]),
    removeEventListener: (channel, listener) =>
      void listeners.set(
        channel,
        (listeners.get(channel) ?? []).filter(other => other !== listener),
      ),
    callMethod: (...call) => void calls.push(call),
  };
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const push = (channel: string, value: unknown) => {
    for (const listener of listeners.get(channel) ?? []) listener({}, value);
  };
  return { calls, push };
}

afterEach(() => {
  delete hostObjects.QCefClient;
  vi.restoreAllMocks();
});

test('each request has its own reply channel, and only the first answer counts', async () => {
  const { calls, push } = stubHost();
  const bridge = new ShellPageBridge<object, Channels>();
  const firstAnswer = bridge.execAction('question', { n: 1 });
  const secondAnswer = bridge.execAction('question', { n: 2 });
  push('JsOnQefClientCall_2', 'two');
  push('JsOnQefClientCall_1', 'one');
  push('JsOnQefClientCall_1', 'late');
  expect([await firstAnswer, await secondAnswer]).toEqual(['one', 'two']);
  expect(calls[0]).toEqual(['question', '{"n":1,"__callback__":"JsOnQefClientCall_1"}']);
});

test('a request that names its own reply channel gets its answer there', async () => {
  const { push } = stubHost();
  const pendingAnswer = new ShellPageBridge<object, Channels>().execAction('question', {
    __callback__: 'mine',
  });
  push('mine', 42);
  expect(await pendingAnswer).toBe(42);
});

test('a removed listener is no longer called, and removing an unknown one does nothing', () => {
  const { push } = stubHost();
  const bridge = new ShellPageBridge<{ news(value: unknown): void }>();
  const receivedValues: unknown[] = [];
  const listener = (value: unknown) => void receivedValues.push(value);
  bridge.onAction('news', listener);
  push('news', 1);
  bridge.off('news', () => {});
  bridge.off('news', listener);
  push('news', 2);
  expect(receivedValues).toEqual([1]);
});
