import { afterEach, beforeEach, expect, test } from 'vitest';
import { RoomWindow } from '../../test/support/student-in-class';
import { LESSON_ID, ROOM_ID, settle, WholeClass } from '../../test/support/whole-class';
import { GlobalEventManager, type lcsEvent } from '../base/events/event-bus';
import { RealTimeClient } from './real-time-client';

let wholeClass: WholeClass;

beforeEach(async () => {
  wholeClass = await new WholeClass().start();
});
afterEach(() => wholeClass.close());

test('a page can open its own connection, and gets its signals until that connection is stopped', async () => {
  const { services, filter, leave } = await wholeClass.enterStudent();
  leave();
  const bus: typeof lcsEvent = new GlobalEventManager().namespace('lcs');
  const heardMessages: unknown[] = [];
  bus.on('message', (...message) => void heardMessages.push(message));
  const dependencies = { services, filter, bus, trace: async () => {}, getLiveRoomId: () => ROOM_ID };
  const client = new RealTimeClient(dependencies);
  const window = new RoomWindow();
  const { longConnSign } = wholeClass.teacher.server.createLcsConfig(ROOM_ID)[0]!;
  const request = { connectID: 'own', uid: 21, lessonID: LESSON_ID, scsConfig: longConnSign };

  client.start(request, window);
  client.start(request, window);
  window.say('registerEvent', { cbKey: 5 }, 1);
  await settle();
  expect(wholeClass.teacher.server.studentCount).toBe(1);
  wholeClass.teacher.act({ room: ROOM_ID, channel: 'NORMAL', send: [{ sig_no: 5 }, { sig_no: 6 }] });
  wholeClass.teacher.act({ room: ROOM_ID, send: { sig_no: 5 } });
  await settle();
  expect(window.sentMessages.map(({ data }) => data)).toMatchObject([
    { cbKey: 5, data: { msg_id: 'normal-9001-1' } },
  ]);
  const channel = 'NORMAL';
  expect(heardMessages).toMatchObject([
    [[{ sig_no: 5 }], { channel }],
    [[{ sig_no: 6 }], { channel }],
  ]);

  client.stop();
  await settle();
  expect([wholeClass.teacher.server.studentCount, window.listeners.size]).toEqual([0, 0]);
  expect(() => client.start({ connectID: 'own' }, window)).toThrow();
});
