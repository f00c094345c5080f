import { beforeEach, expect, test, vi } from 'vitest';

await vi.hoisted(async () => (await import('../../../test/support/page-globals')).stubPage());
const { CommonDataReader, createCommonData } = await import('./common-data');
const { createOwnClassData } = await import('../../../src/bridge/page/room/own-class-data');
const { DEFAULT_CLASS_DATA } = await import('./default-class-data');
const { clipByDisplayWidth, displayWidth } = await import('./text-width');
const { getDefaultDefinition } = await import('./definition');

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
});

function createData(target: object, isEnterPage = false) {
  const reader = new CommonDataReader(target as Record<string, unknown>, { isEnterPage, isTestEnv: true });
  return { data: createCommonData(reader, target), reader };
}

test("values that don't change during a class are read once, but each time on the entrance page", () => {
  const getAppId = vi.fn(() => 'dozider');
  for (const isEnterPage of [false, true]) {
    getAppId.mockClear();
    const { data, reader } = createData({ getAppId }, isEnterPage);
    data.getAppId();
    data.getAppId();
    expect(getAppId).toHaveBeenCalledTimes(isEnterPage ? 2 : 1);
    expect(reader.countSort().all).toEqual([{ key: 'getAppId', count: 2 }]);
  }
});

test("an id that the client does not know is read from the classroom's localStorage", () => {
  const { data } = createData({ getUid: () => 0, getLessonId: () => 8106 });
  expect(data.getUid()).toBe(0);
  localStorage.setItem('mixroomlive_global_user_uid', '42');
  expect([data.getUid(), data.getLessonId(), data.getCourseId()]).toEqual([42, 8106, 0]);
});

test('a page without class data has default data, and no getter throws', () => {
  const classData = createOwnClassData(DEFAULT_CLASS_DATA);
  const { data } = createData(classData);
  expect(data.getStyleConfValue('fast_mode')).toEqual({ show_switch: 1 });
  expect(data.getStudentTplConf('interactConf')).toEqual({});
  expect(data.getInteractConf('interact_red')).toEqual({
    name: '字段不存在-interact_red',
    valid: 0,
    value: {},
  });

  const interactConf = JSON.stringify({ teach_type: { name: 't', valid: 1, value: '{"teachType":1}' } });
  classData.setStudentTplConf({ interactConf, styleConf: 'not a table' });
  expect(classData.getTeachingType()).toBe(1);
  expect(classData.getStyleConfAll()).toEqual({});
});

test('new class data is logged, but without its token', () => {
  const classData = createOwnClassData(DEFAULT_CLASS_DATA);
  classData.setStreamConf({ appId: 'a', token: 'secret-token', streamRoomId: 'r' });
  createData(classData).data.getToken();
  const lines = vi.mocked(console.log).mock.calls.map(line => line.join(''));
  expect(lines).toContain(
    '[CommonData]: base数据streamConf被设置为{"appId":"a","token":"***","streamRoomId":"r"}',
  );
  expect(lines.join()).not.toContain('secret-token');
  expect(classData.getToken()).toBe('secret-token');
});

test.each([
  ['abcdefghij', 0, 4, 'abcd...'],
  ['abcdefghij', 0, 10, 'abcdefghij'],
  ['二又三分之一', 0, 5, '二又...'],
  ['ab😀cd', 0, 4, 'ab😀...'],
  ['', 0, 4, ''],
])('of %j, the cells from %i to %i are %j', (text, from, to, clipped) => {
  expect(clipByDisplayWidth(text, from, to)).toBe(clipped);
});

test('half-width forms take one cell', () => expect(displayWidth('ｱ中a')).toBe(4));

test.each([
  [undefined, 0, 'FHD'],
  ['SD', 0, 'SD'],
  ['FHD', 0, 'HD'],
  ['HD', 1, 'SD'],
])('with %j chosen last and a weak computer %i the video starts in %s', (chosen, lowDevice, definition) => {
  const definitionList = ['HD', 'SD'].map(definitionType => ({ definitionType, title: definitionType }));
  const source = {
    getMixRoomVideoInfo: () => ({ definition: JSON.stringify({ default: 'FHD', definitionList }) }),
    getGeneralData: () => chosen,
    getLowDevice: () => lowDevice,
  };
  expect(getDefaultDefinition(source, true)).toBe(definition);
});
