import { expect, test, vi } from 'vitest';
import { AiSignalPlayer, BvContainerManager, BvSignalManager, BvSignalPlayer } from './signal-proxies';

/** A page's event bus. `push` sends an event to the page, as the client does. */
function openPage() {
  const listeners = new Map<string, (data: unknown) => void>();
  const bus = {
    emit: vi.fn<(event: string, data: unknown) => void>(),
    onClient: (event: string, listener: (data: unknown) => void) => void listeners.set(event, listener),
  };
  const client = { invokeEmitOn: bus as never, __container__: 'browserView', __containerId__: 5 };
  const push = (event: string, data: unknown) => listeners.get(event)?.(data);
  return { client, push, sentEvents: () => bus.emit.mock.calls.map(([event, data]) => [event, data]) };
}

test('one answer of the player resolves all getAllSignals calls that are waiting', async () => {
  const { client, push } = openPage();
  const player = new BvSignalPlayer(client);
  const pendingAnswers = [player.getAllSignals(), player.getAllSignals()];
  push('SignalPlayerReturnData', { type: 'SignalPlayerGetData', data: [1] });
  expect(await Promise.all(pendingAnswers)).toEqual([[1], [1]]);
});

test('playAction refuses a second interaction while the first one is not finished', async () => {
  const { client, push, sentEvents } = openPage();
  const player = new AiSignalPlayer(client);
  const action = { action: 'send', data: { interactId: 1 } } as const;
  const firstAnswer = player.playAction(action);
  expect(await player.playAction(action)).toMatchObject({ status: 1, errmsg: '当前有尚未处理的action' });
  expect(sentEvents()).toHaveLength(1);
  expect(player.playAction({ action: 'send' })).toBeUndefined();
  push('AISignalPlayerReturnData', { type: 'AISignalPlayerPlayAction', data: { status: 0, data: {} } });
  expect(await firstAnswer).toEqual({ status: 0, data: {} });
});

test('a signal reaches all listeners of its number, even if one of them throws', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { client, push, sentEvents } = openPage();
  const manager = new BvSignalManager(client);
  const listener = vi.fn();
  manager.signRegister(7, () => {
    throw new Error('broken');
  });
  manager.signRegister('7', listener);
  push('signalCallEvent', { cbKey: 7, data: { sig_no: 7 } });
  expect(listener).toHaveBeenCalledExactlyOnceWith({ sig_no: 7 });
  manager.signUnregister('7');
  push('signalCallEvent', { cbKey: 7, data: {} });
  expect(listener).toHaveBeenCalledOnce();
  const registration = { cbKey: 7, containerType: 'browserView', containerID: 5 };
  expect(sentEvents()).toEqual([
    ['registerEvent', registration],
    ['unregisterEvent', registration],
  ]);
});

test('closing a container that does not exist rejects with the reason', async () => {
  const { client, push } = openPage();
  const closing = new BvContainerManager(client).close({ name: 'nobody', type: 0 });
  push('ContainerManagerReturn', { cbKey: 0, errno: 1, errstr: '目标容器不存在', data: '' });
  await expect(closing).rejects.toBe('目标容器不存在');
});
