import { expect, test } from 'vitest';
import { RoomType } from '../../vocabulary';
import { chooseRoad, type GoClassRoomArgs, readRequest } from './room-request';

const createRoomOptions = (query: string, more: object = {}) => ({
  enter: `https://velmora-class.example/room?${query}`,
  ...more,
});
const { MIX_ROOM_LIVE, AI, SAN_LIVE, SAN_OFFLINE, MIX_ROOM_OFFLINE } = RoomType;

test.each<
  [
    what: string,
    list: GoClassRoomArgs,
    leadsTo: string,
    RoomType,
    needsEntryCheck: boolean,
    preDownload?: string,
  ]
>([
  ['a live lesson', [7, createRoomOptions('lessonId=1')], 'classroom', MIX_ROOM_LIVE, true, 'mix'],
  [
    'the JSON text of a live lesson',
    [JSON.stringify(createRoomOptions('lessonId=1'))],
    'classroom',
    MIX_ROOM_LIVE,
    true,
    'mix',
  ],
  ['an AI lesson, whatever "ai" says', [7, createRoomOptions('ai=0')], 'classroom', AI, true, 'ai'],
  ['a teacher in an AI lesson', [7, createRoomOptions('ai=1&isTeacher=1')], 'classroom', AI, false],
  ['an empty "ai"', [7, createRoomOptions('ai=&isTeacher=1')], 'classroom', MIX_ROOM_LIVE, true, 'mix'],
  [
    'a switch of rooms',
    [createRoomOptions('lessonId=1', { switchRoom: true })],
    'classroom',
    MIX_ROOM_LIVE,
    true,
    'mix',
  ],
  ['a web page', [7, 'https://velmora-class.example/live?ai=1'], 'older classroom', SAN_LIVE, true],
  ['a downloaded film', [7, 'vedozeroz://static/x?f=a.m3u8'], 'older classroom', SAN_OFFLINE, false],
  [
    'a downloaded lesson',
    [createRoomOptions('', { offline: true, switchRoom: true })],
    'offline room',
    MIX_ROOM_OFFLINE,
    false,
  ],
  ['a record without an address', [7, {}], 'classroom', MIX_ROOM_LIVE, false],
])('%s leads to its room', (_what, list, leadsTo, roomType, needsEntryCheck, preDownload) => {
  expect(chooseRoad(readRequest(list)!)).toEqual({ leadsTo, roomType, needsEntryCheck, preDownload });
});

test.each([[['null']], [['https://velmora-class.example/live']], [[7, 'no address']], [[7]], [[7, [1]]]])(
  '%j asks for no room',
  list => expect(readRequest(list)).toBeUndefined(),
);
