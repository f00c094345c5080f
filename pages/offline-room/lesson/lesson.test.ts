import { beforeEach, expect, test, vi } from 'vitest';
import { createCommonData } from './common-data';
import { LayoutConfigReader } from './layout';

beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}));

const createCourseware = (cwRatio?: string) => ({
  interactConf: JSON.stringify({
    courseware_ratio: { name: '', valid: 1, value: JSON.stringify({ cwRatio }) },
  }),
});
const createLesson = (mixRoomPlayBackData: object, fields = {}) =>
  createCommonData({
    id: '9',
    path: '/a.m3u8',
    extInfo: { uid: 1, mixRoomPlayBackData, ...fields },
  } as never);

test.each<[string, object, [is43: boolean, is169: boolean]]>([
  [
    'its own setting, not the lecture area',
    { courseware: createCourseware('16:9'), scissorInfo: '{"lecture_rect":"0,0,960,720"}' },
    [false, true],
  ],
  ['the lecture area, as text', { scissorInfo: '{"lecture_rect":"0,0,960,720"}' }, [true, false]],
  ['the lecture area, as an object', { scissorInfo: { lecture_rect: '0,0,1280,720' } }, [false, true]],
  ['neither, for an area of an odd ratio', { scissorInfo: { lecture_rect: '0,0,1000,700' } }, [false, false]],
  ['neither, for an incomplete area', { scissorInfo: { lecture_rect: '0,0,960' } }, [false, false]],
  ['neither, for an area without a width', { scissorInfo: { lecture_rect: '0,0,0,720' } }, [false, false]],
  ['neither, for broken JSON', { courseware: { interactConf: '{' }, scissorInfo: '{' }, [false, false]],
])('aspect ratio of the courseware: %s', (_, data, expected) => {
  const lesson = createLesson(data);
  expect([lesson.isSitRoom43(), lesson.isSitRoom169()]).toEqual(expected);
});

test('fields of extInfo come before those of mixRoomPlayBackData, and uiConfig is read only from extInfo', () => {
  const lesson = createLesson({ id: 5, lessonName: 'old', appId: 'a', uiConfig: {} }, { lessonName: 'new' });
  expect([lesson.getId(), lesson.getRecordId(), lesson.getLessonName(), lesson.getAppId()]).toEqual([
    5,
    '9',
    'new',
    'a',
  ]);
  expect(lesson.getUiConfig()).toBeUndefined();
});

test('settings that are the text "null" count as missing', () => {
  const lesson = createLesson({ courseware: { styleConf: 'null' } });
  expect(lesson.getStyleConfValue('speed_switch')).toEqual({});
});

test.each([undefined, { id: '9', extInfo: {} }])('a room without a lesson still has a layout: %j', record => {
  const lesson = createCommonData(record as never);
  expect([lesson.getLiveRoomId(), lesson.getPath(), lesson.getScissorInfo()]).toEqual([0, '', {}]);
  expect(new LayoutConfigReader(lesson.getUiConfig()).getCourseUi().display).toBe('block');
});

const createNode = (viewId: number, fields = {}) => ({
  viewId,
  layoutType: 0,
  x: 0,
  y: 0,
  width: 1,
  height: 0.5,
  ...fields,
});

test('areas of the layout become boxes with styles, and areas that it lacks are hidden', () => {
  const course = createNode(10002, { layoutType: 1, width: 300, x: 0.25, corner: '50%' });
  const secondCourse = createNode(10002, { width: 0.5, background: { type: 'image', value: 'url(a.png)' } });
  const header = createNode(10010, { corner: 8, background: { type: 'color', value: 'red' } });
  const reader = new LayoutConfigReader({
    room: createNode(10001, { children: [header, course, secondCourse] }),
  } as never);
  expect(reader.getHeaderUi()).toMatchObject({
    'border-radius': '8px',
    'background-color': 'red',
    left: '0px',
    height: '50%',
  });
  expect(reader.getCourseUi({ top: '1px' })).toMatchObject({
    'border-radius': '50%',
    'background-image': 'url(a.png)',
    left: '25%',
    width: '50%',
    top: '1px',
  });
  expect(reader.getTeacherAvatarUi()).toMatchObject({ display: 'none', width: '0px' });
});

test('the outermost area is the room, whatever its id', () => {
  const room = createNode(0, { children: [createNode(10010), createNode(10002)] });
  const reader = new LayoutConfigReader({ room } as never);
  expect(reader.getRoomUi()).toMatchObject({ display: 'block', height: '50%' });
});

test('a layout without a header, which has the exit button, is not used', () => {
  const reader = new LayoutConfigReader({ room: createNode(10001) } as never);
  expect([reader.getHeaderUi().display, reader.getCourseUi().display]).toEqual(['block', 'block']);
});
