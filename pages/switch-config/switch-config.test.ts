import { expect, test } from 'vitest';
import { formOf, settingsOf } from './settings';
import { PRESETS, testRoomAddress } from './test-rooms';

const HOST = 'https://test.example';
const ids = { courseId: '11', lessonId: '22' };

test.each([
  [
    { ...ids, extra: PRESETS['回放(课中)'] },
    'mix-room-live/enter-#-hycache.html?useSwitchTestTool=1&courseId=11&lessonId=22&isPlayback=1&liveStage=1',
  ],
  [
    { ...ids, extra: PRESETS.清空 },
    'mix-room-live/enter-#-hycache.html?useSwitchTestTool=1&courseId=11&lessonId=22&',
  ],
  [
    { ...ids, liveRoomId: '33', extra: 'title=1' },
    'ai-room/enter-#-hycache.html?useSwitchTestTool=1&ai=1&courseId=11&lessonId=22&liveRoomId=33&title=1',
  ],
])('the address of the test room for %j', (room, expected) => {
  expect(testRoomAddress(HOST, room)?.replace(/enter-[0-9a-f]{8}-/, 'enter-#-')).toBe(
    `${HOST}/static/hy/${expected}`,
  );
});

test.each([
  { ...ids, courseId: '', extra: '' },
  { ...ids, liveRoomId: '', extra: '' },
])('there is no test room for %j', room => {
  expect(testRoomAddress(HOST, room)).toBeUndefined();
});

test('switches are stored as numbers, whatever type they had in the file, and a missing count as 0', () => {
  const form = formOf({ appHost: HOST, tips: '1', openProxy: true, xunjian: 0 });
  expect(settingsOf(form)).toEqual({
    appHost: HOST,
    appMainHome: '',
    tips: 1,
    xunjian: 0,
    streamDomain: '',
    feLogCounter: 0,
    openDevApi: 0,
    openProxy: 1,
    openPreview: 0,
  });
});
