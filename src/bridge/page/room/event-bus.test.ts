import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RoomEmitEnvelope } from '../../../vocabulary/contracts/second-generation';
import { IpcFunc } from './event-bus';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Two pages whose events reach the other one. */
function connectTwoPages() {
  const sentEnvelopes: RoomEmitEnvelope[] = [];
  const createPage = (id: number) => {
    const listeners = new Map<string, Set<(...values: never[]) => void>>();
    const bus = new IpcFunc(
      {
        send: (_channel, envelope: RoomEmitEnvelope) => {
          sentEnvelopes.push(envelope);
          const { _sourceID: sourceID, _sourceContainer: sourceContainer, _callback } = envelope.options;
          receiversByOtherPage.get(id)!(envelope.eventName, envelope.data, {
            sourceID,
            sourceContainer,
            _callback,
          });
        },
        on(channel, listener) {
          const channelListeners = listeners.get(channel) ?? new Set();
          listeners.set(channel, channelListeners.add(listener as never));
          return () => channelListeners.delete(listener as never);
        },
      },
      { __container__: 'browserView', __containerId__: id },
    );
    const receive = (name: string, ...values: unknown[]) => {
      for (const listener of [...(listeners.get(name) ?? [])]) listener(...(values as never[]));
    };
    return { bus, receive, listeners };
  };
  const receiversByOtherPage = new Map<number, (name: string, ...values: unknown[]) => void>();
  const [a, b] = [createPage(1), createPage(2)];
  receiversByOtherPage.set(1, b.receive);
  receiversByOtherPage.set(2, a.receive);
  return { a, b, sentEnvelopes };
}

test.each<[string, unknown[], object]>([
  ['a name', ['room'], { targetName: 'room' }],
  ['a record', [{ targetId: 7 }], { targetId: 7 }],
  ['a function', [() => {}], { _callback: { channel: 'EV2EmitReturnData_ask_1_0' } }],
  ['nothing and a name', [null, 'room'], { targetName: 'room' }],
  ['a function and a name', [() => {}, 'room'], { targetName: 'room', _callback: expect.anything() }],
])('emit accepts %s after the data', (_, args, options) => {
  const { a, sentEnvelopes } = connectTwoPages();
  a.bus.emit('ask', {}, ...args);
  expect(sentEnvelopes[0]!.options).toEqual({ _sourceID: 1, _sourceContainer: 'browserView', ...options });
});

test('an emit callback gets all replies that come shortly after the first, but no later ones', () => {
  const { a, b } = connectTwoPages();
  const replies: unknown[] = [];
  b.bus.on('ask', ({ __callback__ }) => {
    __callback__('first');
    setTimeout(__callback__, 50, 'second');
    setTimeout(__callback__, 200, 'too late');
  });
  a.bus.emit('ask', {}, (reply: unknown) => replies.push(reply));
  vi.advanceTimersByTime(1000);
  expect(replies).toEqual(['first', 'second']);
  expect([...a.listeners.values()].every(channelListeners => channelListeners.size === 0)).toBe(true);
});
