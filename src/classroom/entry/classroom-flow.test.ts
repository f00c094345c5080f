import { expect, test, vi } from 'vitest';
import { IEntryEnum } from '../../vocabulary';
import { appManager } from './app-manager';
import { classroomV2 } from './classroom-flow';

test.each([
  ['init', '', 'group page'],
  ['nowhere', '', 'first page'],
  ['group', '', 'first page'],
  ['init', 'download', 'first page'],
])('switching from the step "%s" to "%s" loads the %s', async (from, to, url) => {
  classroomV2._regEnterRoomIngPageRouter(['init', 'group', 'download']);
  classroomV2._regEnterRoomIngPageConfig({ init: 'first page', group: 'group page' });
  const loadURL = vi.fn(async () => true);
  await classroomV2._pageSwitch(from, to, {}, { loadURL });
  expect(loadURL.mock.calls).toEqual([[url]]);
});

test('_jumpUrl resolves to false if the page does not load or the address is missing', async () => {
  const failingTarget = { loadURL: async () => false };
  expect(await classroomV2._jumpUrl('https://velmora-class.example', undefined, failingTarget)).toBe(false);
  expect(await classroomV2._jumpUrl('', undefined, { loadURL: async () => true })).toBe(false);
});

test.each([
  ['AFTER_CLASS_LIVE', { url: 'a', sanLive: 1 }, { enter: 'a', sanLive: 1, switchRoom: true }],
  [
    'SAN_LIVE_GO2_LIVE',
    { url: 'a', switchRoom: false },
    { enter: 'a', sanLive: false, url: 'a', switchRoom: false },
  ],
  ['toString', { url: 'a' }, undefined],
])('the stage %s with the options %j asks for the room %j', (stage, options, request) => {
  const entryHandle = vi.spyOn(appManager, 'entryHandle').mockResolvedValue();
  entryHandle.mockClear();
  classroomV2._pcStageSwitch(stage, options);
  expect(entryHandle.mock.calls).toEqual(request ? [[IEntryEnum.GoClassRoomEntry, [request]]] : []);
});
