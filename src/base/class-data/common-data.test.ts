import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { StoreDocument } from '../store/store-document';
import { LocalCommonData } from './local-common-data';

let store: StoreDocument;
let data: LocalCommonData;
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  store = new StoreDocument();
  data = new LocalCommonData(store);
});
afterEach(() => {
  vi.restoreAllMocks();
});

test('a field can be accessed as a property or by its methods, and is kept in the store', () => {
  data.setLessonId(5);
  data.aiStatus = -1;
  data.setUserlist([{ studentUid: 1 }]);
  data.setCurrentRoom({ roomType: 7 });
  expect([data.lessonId, data.getAiStatus(), data.getUserList()]).toEqual([5, -1, [{ studentUid: 1 }]]);
  expect(store.toJSON()).toEqual({
    LocalCommonData_lessonId: 5,
    LocalCommonData_AI_STATUS: -1,
    LocalCommonData_userList: [{ studentUid: 1 }],
    LocalCommonData_CURRENT_ROOM: '{"roomType":7}',
  });
  data.setGeneralData('lessonId', 6);
  expect(data.getLessonId()).toBe(6);
});

test('two instances on one store read the same values, and each read returns a copy', () => {
  const secondData = new LocalCommonData(store);
  data.CURRENT_ROOM = { roomType: 7, name: '一' };
  secondData.CURRENT_ROOM.name = 'changed';
  secondData.userList = [5];
  secondData.userList.push(6);
  expect([secondData.CURRENT_ROOM, data.userList]).toEqual([{ roomType: 7, name: '一' }, [5]]);
});

test('a missing field reads as its default, an empty one as null', () => {
  expect([data.courseId, data.token, data.userList, data.uid]).toEqual([0, '', [], undefined]);
  expect(data.scsData.extra.role).toBe(2);
  data.courseId = undefined;
  expect(data.courseId).toBe(0);
  data.courseId = null;
  expect(data.courseId).toBeNull();
});

test.each([
  ['123', 123],
  ['true', true],
  ['{"a":[1]}', { a: [1] }],
  ['abc', 'abc'],
  ['', ''],
  ['7.10', '7.10'],
  ['12345678901234567890', '12345678901234567890'],
  ['0012', '0012'],
  ['-0.5', -0.5],
  ['1e3', '1e3'],
])('the text %j reads back as %j', (text, value) => {
  data.lessonName = text;
  expect(data.lessonName).toEqual(value);
});

test('setStudentTplConf sets interactions, styles and the teaching type, and ignores invalid JSON', () => {
  const entry = { name: 'teach_type', valid: 1, value: '{"teachType":2}' };
  data.setStudentTplConf({
    interactConf: JSON.stringify({ teach_type: entry }),
    styleConf: '{"fast_mode":1}',
  });
  expect([data.getTeachingType(), data.getStyleConfValue('fast_mode')]).toEqual([2, 1]);

  data.setStudentTplConf({ styleConf: 'no json' });
  expect(data.getInteractConf('teach_type')).toEqual({ ...entry, value: { teachType: 2 } });
  expect(data.getInteractConf('interact_red')).toEqual({
    name: '字段不存在-interact_red',
    valid: 0,
    value: {},
  });
  expect(data.getStyleConfAll()).toEqual({});
});

test.each([
  [{ USE_D3D: 1 }, { pc_video_render_d3d: 1 }, [1, 0, 0, 0]],
  [{ USE_D3D: 1 }, { pc_video_render_d3d_ai: 1, pc_video_render_d3d_live: 1 }, [0, 1, 0, 1]],
  [{}, { pc_video_render_d3d: 1 }, [0, 0, 0, 0]],
  [{ USE_D3D: 1 }, undefined, [0, 0, 0, 0]],
])('native rendering with the store %j and the switches %j has the flags %j', (stored, switches, flags) => {
  for (const [key, value] of Object.entries(stored)) store.set(key, value);
  store.set('OSKAL_CONFIG', switches);
  expect(Object.values(data.getD3DConfig())).toEqual(flags);
  expect(['USE_D3D', 'USE_D3D_AI', 'USE_D3D_REPLAY', 'USE_D3D_LIVE'].map(key => store.get(key))).toEqual(
    flags,
  );
});

test('the ids of handled signals are stored for each key, and an empty text does not replace them', () => {
  expect(data.getOperatedSignIds('5_6')).toBe('');
  data.setOperatedSignIds('5_6', '11,12');
  data.setOperatedSignIds('5_6', '');
  expect([data.getOperatedSignIds('5_6'), data.getOperatedSignIds()]).toEqual(['11,12', '']);
});

test.each([
  [undefined, {}],
  [{ x: 1 }, { x: 1 }],
  ['{"x":1}', { x: 1 }],
  [JSON.stringify('{"x":1}'), { x: 1 }],
  ['no json', undefined],
])('cropping data given as %j is read as %j', (storedValue, expected) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  data.setScissorInfo(storedValue);
  expect(data.getScissorInfo()).toEqual(expected);
});

test('a status message changes only the fields that it contains', () => {
  data.initRoomData = { lcsConfig: [1], livingScenes: 0 };
  data.CURRENT_ROOM = { roomType: 7, lessonStatus: 0 };
  data.userList = [{ id: 1, score: 1 }, { id: 2 }];
  data.updateInitDataStatus({ livingScenes: 3, status: 2, userList: [{ score: 9 }] });
  expect(data.initRoomData).toEqual({ lcsConfig: [1], livingScenes: 3 });
  expect(data.CURRENT_ROOM).toEqual({ roomType: 7, lessonStatus: 2 });
  expect(data.userList).toEqual([{ id: 1, score: 9 }, { id: 2 }]);
});

test('new shared data is merged into the old; with "cover" a record or list replaces it, a text does not', () => {
  data.setSharedData({ a: 1, b: 1 });
  data.setSharedData({ b: 2 });
  expect(data.getSharedData()).toEqual({ a: 1, b: 2 });
  expect(data.setSharedData('text', { cover: true })).toBe(true);
  expect(data.getSharedData()).toEqual({ a: 1, b: 2 });
  data.setSharedData([3], { cover: true });
  expect(data.getSharedData()).toEqual([3]);
});

test('getDoubleCloudRules returns the active rules if a page has stored an empty list, but not if it has none', () => {
  store.set('EV2CloudRules', '[{"domain":"a"}]');
  expect(data.getDoubleCloudRules()).toBeUndefined();
  data.setDoubleCloudRules([]);
  expect(data.getDoubleCloudRules()).toEqual([{ domain: 'a' }]);
});

test('overlays of the room are closed one by one, the topmost first', () => {
  const calls: unknown[] = [];
  for (const name of ['first', 'second', 'second']) {
    data.addOverShadeListener(name, remaining => calls.push([name, remaining]));
  }
  for (let call = 0; call < 3; call++) data.overShadeEmiter();
  expect(calls).toEqual([
    ['second', 1],
    ['first', 0],
  ]);
});

test('getThemeFileById asks the main process for the file, and works only in pages', async () => {
  const executeMethod = vi.fn(async () => ({ data: { color: 'red' } }));
  const page = new LocalCommonData(store, { executeMethod });
  await expect(page.getThemeFileById('theme', 12)).resolves.toEqual({ color: 'red' });
  expect(executeMethod).toHaveBeenCalledWith({
    method: 'getThemeFileById',
    options: { fileName: 'theme', primaryKey: 12, sourceType: 11 },
  });
  await expect(data.getThemeFileById('theme', 12)).rejects.toThrow('getThemeFileById 仅在渲染进程使用');
});
