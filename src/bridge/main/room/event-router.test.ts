import { expect, test, vi } from 'vitest';
import type { MainWindow } from '../../../classroom';
import type { RoomEmitEnvelope } from '../../../vocabulary/contracts/second-generation';
import { routeOf, v2HybridEventBus } from './event-router';

vi.mock('../../../shell', async () => (await import('../../../../test/support/fake-shell')).fakeShell);

const from = (_sourceContainer: string, target: Partial<RoomEmitEnvelope['options']>) => ({
  _sourceID: 5,
  _sourceContainer,
  ...target,
});

test.each([
  ['a view to nobody', from('browserView', {}), 'all'],
  ["the window's page to nobody", from('browserWindow', {}), 'window'],
  ['nobody by the id 0', from('browserView', { targetId: 0, targetName: '' }), 'all'],
  [
    'the client by name',
    from('browserView', { targetName: 'mainProcess', targetType: 'browserView' }),
    'main',
  ],
  [
    'the window although a view is named',
    from('browserView', { targetType: 'browserWindow', targetName: 'room' }),
    'window',
  ],
  ['the parent', from('browserView', { targetName: 'parent' }), 'window'],
  ['a view by name', from('browserWindow', { targetName: 'room' }), 'views'],
  ['a view by id', from('browserWindow', { targetId: 7 }), 'views'],
  ['every view', from('browserWindow', { targetType: 'browserView' }), 'views'],
  ['a kind that there is not', from('browserWindow', { targetType: 'moon' }), undefined],
])('%s', (_, options, route) => {
  expect(routeOf(options)).toBe(route);
});

test('an event for everybody reaches the views first, and the window also when a view is lost', async () => {
  const order: string[] = [];
  const extInfo = { sourceContainer: 'browserView', sourceID: 5, _callback: undefined };
  const room = {
    browserViewManager: { send2BrowserViewMessage: vi.fn(async () => void order.push('views')) },
    send2BWRenderProcess: vi.fn(() => void order.push('window')),
  };
  const emit = (options: RoomEmitEnvelope['options']) =>
    v2HybridEventBus(
      room as unknown as MainWindow,
      { id: 5, kind: 'view' },
      { eventName: 'hi', data: 1, options },
    );
  // It says that it is the window's page.
  await emit({ ...from('browserWindow', {}), _sourceID: 1 });
  expect(order).toEqual(['views', 'window']);
  expect(room.send2BWRenderProcess).toHaveBeenCalledWith('page:hi', 1, extInfo);

  await emit(from('browserView', { targetName: 'ROOM' }));
  const toRoom = expect.objectContaining({ targetName: 'room' });
  expect(room.browserViewManager.send2BrowserViewMessage).toHaveBeenLastCalledWith(
    'page:hi',
    1,
    extInfo,
    toRoom,
  );
});
