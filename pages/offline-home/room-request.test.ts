import { expect, test, vi } from 'vitest';

await vi.hoisted(async () => {
  const { stubPage } = await import('../../test/support/page-globals');
  // The client opens the page without a version in its address: it is in the user agent.
  stubPage({ userAgent: 'Windows NT 6.1 V_elmora_vc/273 V_elmora_vcname/6.7.0' });
  const search = '?myversionCode=1';
  vi.stubGlobal('location', { host: 'static', search, hash: '' });
});
const { createRoomRequest } = await import('./room-request');
const { LobbyStore } = await import('./lobby-store');
LobbyStore.dispatch('setUid', '7');

const lesson = {
  id: 'a',
  uid: 7,
  lessonId: 8,
  courseId: 3,
  title: '分数 & 周长',
  path: 'D:\\课程 100%#1\\8.m3u8',
};
const LESSON_QUERY =
  'lessonVideo=D%3A%5C%E8%AF%BE%E7%A8%8B%20100%25%231%5C8.m3u8&lessonId=8&lessonName=%E5%88%86%E6%95%B0%20%26%20%E5%91%A8%E9%95%BF&courseId=3&versionCode=273';
const createPlayerAddress = (pageName: string, queryEnd: string) =>
  `vedozeroz://static/elearning/course/${pageName}?os=stuwin&env=prod&${LESSON_QUERY}${queryEnd}&uid=7&isNewUILogicKey=1`;

test('a small-group lesson opens in the room for downloaded lessons', () => {
  expect(createRoomRequest({ ...lesson, integrateRoomCheck: 1, bizLine: '{"bizType":"3"}' }, false)).toEqual([
    '{"offline":true,"url":"file:///common_resource/mix-room-local/room.html","uid":7,"id":"a","bizLine":"{\\"bizType\\":\\"3\\"}"}',
  ]);
});

test.each([
  [
    'without a network',
    { isThree: 0, integrateRoomCheck: '1' },
    false,
    createPlayerAddress('local_videoplayer', '&isThree=0'),
    1,
  ],
  [
    'with a three-part screen',
    { isThree: 1 },
    false,
    createPlayerAddress('local_videoplayer_tss', '&isThree=1'),
    1,
  ],
  ['with a network', { isThree: 1 }, true, createPlayerAddress('videoplayer', ''), 1],
  [
    'of a course with another player',
    { isVuvCourse: 1 },
    false,
    createPlayerAddress('local_videoplayer', '&isThree=0'),
    3,
  ],
])('an older lesson %s opens in the older pages', (_what, fields, isOnline, address, playerKind) => {
  expect(createRoomRequest({ ...lesson, ...fields }, isOnline)).toEqual([address, playerKind]);
});
