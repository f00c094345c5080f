import { expect, test } from 'vitest';
import { SIGNAL } from '../class/lessons';
import { overlaySignals } from '../class/overlay-signals';
import type { RoomFacts } from '../room-facts';
import type { ServiceRequest } from '../server';
import { listWeekLessons, liveRoomIdOf } from '../week';
import { peer as answers } from './answers';
import { classServer } from './class';
import { peer } from './room';

const { lessonId } = listWeekLessons(new Date(), '').find(({ kind }) => kind === 'live')!;

/** What the service answers the student with this telephone number. */
async function request<Data>(tel: string, path: string, params: object = {}, form = {}): Promise<Data> {
  const { answer } = [...peer.routes, ...answers.routes].find(route => route.path === path)!;
  const query = new URLSearchParams({ lessonId, ...params });
  const headers = { cookie: `RIROVO=session-${tel}` };
  const serviceRequest: Partial<ServiceRequest> = { query, headers, form: async () => form };
  const { body } = await answer(serviceRequest as ServiceRequest, null);
  return (body as { data: Data }).data;
}

test('a student who comes back to a class finds the stars that all students have got', async () => {
  const room = classServer.getRoom(liveRoomIdOf(lessonId));
  for (const data of [{ stars: 1 }, { uid: '213800138006', stars: 2 }])
    room.send({ sig_no: SIGNAL.praise, data });
  const { classmates } = await request<RoomFacts>('13800138006', '/student/api/room/facts');
  expect(classmates.slice(0, 3).map(({ stars }) => stars)).toEqual([3, 1, 2]);
});

test('each student learns whether his own answer was right', async () => {
  const tels = ['13800138001', '13900138001', '13800138002'];
  for (const [value, tel] of tels.slice(0, 2).entries()) {
    await request(tel, '/liveme/student/interact/answer', {}, { answerId: tel, interactId: 7, value });
  }
  const pendingResults = tels.map(tel =>
    request(tel, '/student/api/room/result', { interactId: 7, solution: 0 }),
  );
  const { 答对了, 没有作答 } = overlaySignals;
  expect(await Promise.all(pendingResults)).toMatchObject([
    答对了,
    { record: { selfAnswer: '20 米' } },
    没有作答,
  ]);
});
