import { expect, test, vi } from 'vitest';
import type { MainWindow } from '../../../classroom';
import type { RoomEmitEnvelope } from '../../../vocabulary/contracts/second-generation';
import { routeOf, v2HybridEventBus } from './event-router';

const createOptions = (_sourceContainer: string, target: Partial<RoomEmitEnvelope['options']>) => ({
  _sourceID: 5,
  _sourceContainer,
  ...target,
});

test.each([
  [
    'an event from a view without a target goes to the window and all views',
    createOptions('browserView', {}),
    'all',
  ],
  [
    "an event from the window's page without a target goes to the window",
    createOptions('browserWindow', {}),
    'window',
  ],
  ['the target id 0 means no target', createOptions('browserView', { targetId: 0, targetName: '' }), 'all'],
  [
    'the target name "mainProcess" leads to the client itself',
    createOptions('browserView', { targetName: 'mainProcess', targetType: 'browserView' }),
    'main',
  ],
  [
    'the target type "browserWindow" leads to the window even if a view is named',
    createOptions('browserView', { targetType: 'browserWindow', targetName: 'room' }),
    'window',
  ],
  [
    'the target name "parent" leads to the window',
    createOptions('browserView', { targetName: 'parent' }),
    'window',
  ],
  ['the name of a view leads to the views', createOptions('browserWindow', { targetName: 'room' }), 'views'],
  ['the id of a view leads to the views', createOptions('browserWindow', { targetId: 7 }), 'views'],
  [
    'the target type "browserView" leads to all views',
    createOptions('browserWindow', { targetType: 'browserView' }),
    'views',
  ],
  ['an unknown target type leads nowhere', createOptions('browserWindow', { targetType: 'moon' }), undefined],
])('%s', (_, options, route) => {
  expect(routeOf(options)).toBe(route);
});

test('an event without a target goes to the views first; the name "ROOM" leads to the view "room"', async () => {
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
  // The event claims to come from the window's own page, but its sender is a view.
  const sending = emit({ ...createOptions('browserWindow', {}), _sourceID: 1 });
  // Both at once: otherwise the view's next event could reach the window first.
  expect(order).toEqual(['views', 'window']);
  await sending;
  expect(room.send2BWRenderProcess).toHaveBeenCalledWith('page:hi', 1, extInfo);

  await emit(createOptions('browserView', { targetName: 'ROOM' }));
  const toRoomView = expect.objectContaining({ targetName: 'room' });
  expect(room.browserViewManager.send2BrowserViewMessage).toHaveBeenLastCalledWith(
    'page:hi',
    1,
    extInfo,
    toRoomView,
  );
});
