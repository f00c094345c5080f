import { expect, test } from 'vitest';
import { settingsOf, toSettingsForm } from './settings';
import { addressOfTestRoom, QUERY_PRESETS } from './test-rooms';

const HOST = 'https://test.example';
const ids = { courseId: '11', lessonId: '22' };

test.each([
  [
    { ...ids, extraQuery: QUERY_PRESETS['回放(课中)'] },
    'mix-room-live/enter-#-hycache.html?useSwitchTestTool=1&courseId=11&lessonId=22&isPlayback=1&liveStage=1',
  ],
  [
    { ...ids, extraQuery: QUERY_PRESETS.清空 },
    'mix-room-live/enter-#-hycache.html?useSwitchTestTool=1&courseId=11&lessonId=22&',
  ],
  [
    { ...ids, liveRoomId: '33', extraQuery: 'title=1' },
    'ai-room/enter-#-hycache.html?useSwitchTestTool=1&ai=1&courseId=11&lessonId=22&liveRoomId=33&title=1',
  ],
])('the address of the test room for %j', (room, expected) => {
  expect(addressOfTestRoom(HOST, room)?.replace(/enter-[0-9a-f]{8}-/, 'enter-#-')).toBe(
    `${HOST}/static/hy/${expected}`,
  );
});

test.each([
  { ...ids, courseId: '', extraQuery: '' },
  { ...ids, liveRoomId: '', extraQuery: '' },
])('there is no test room for %j', room => {
  expect(addressOfTestRoom(HOST, room)).toBeUndefined();
});

test('switches are stored as numbers, whatever type they had in the file, and a missing count as 0', () => {
  const form = toSettingsForm({ appHost: HOST, tips: '1', openProxy: true, xunjian: 0 });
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
