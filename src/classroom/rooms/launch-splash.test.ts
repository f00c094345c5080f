import { expect, test, vi } from 'vitest';
import { created, FakeWindow } from '../../../test/support/fake-shell';
import { studentAppConfig } from '../../config';
import { roomSplash } from './launch-splash';

test('a splash of a size of its own says when it can be seen', () => {
  studentAppConfig._bootstrap();
  const remoteWin = new FakeWindow();
  const onShow = vi.fn();
  roomSplash.launch({ remoteWin, width: 300, height: 200 }, onShow);
  const [splash] = created.views;
  expect(splash!.getBounds()).toEqual({ x: 0, y: 0, width: 300, height: 200 });
  expect(onShow).not.toHaveBeenCalled();
  splash!.page.emit('dom-ready');
  expect(onShow).toHaveBeenCalledOnce();
  roomSplash.destroy();
});
