import { expect, test } from 'vitest';
import { SIGNAL } from '../class/lessons';
import type { RoomFacts } from '../room-facts';
import type { ServiceRequest } from '../server';
import { liveRoomOf, weekOf } from '../week';
import { classServer } from './class';
import { peer } from './room';

test('a student who comes back to a class finds the stars that all students have got', async () => {
  const { lessonId } = weekOf(new Date(), '').find(({ kind }) => kind === 'live')!;
  const room = classServer.room(liveRoomOf(lessonId));
  for (const data of [{ stars: 1 }, { uid: '213800138006', stars: 2 }])
    room.send({ sig_no: SIGNAL.praise, data });
  const { answer } = peer.routes.find(({ path }) => path === '/student/api/room/facts')!;
  const query = new URLSearchParams({ lessonId });
  const headers = { cookie: 'RIROVO=session-13800138006' };
  const { body } = await answer({ query, headers } as Partial<ServiceRequest> as ServiceRequest, null);
  const { classmates } = (body as { data: RoomFacts }).data;
  expect(classmates.slice(0, 3).map(({ stars }) => stars)).toEqual([3, 1, 2]);
});
