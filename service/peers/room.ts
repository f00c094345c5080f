/** The classroom: its pages, what they ask first, and what the class says to each other. */
import { assetsOf, builtFile } from '../built-pages';
import { roomFactsOf } from '../room-facts';
import type { Peer, Route, ServiceRequest } from '../server';
import { signedIn } from './home';

const page = (name: string): Route => ({
  method: 'GET',
  path: `/student/room/${name}`,
  answer: () => builtFile('room', `${name}.html`),
});

function facts(request: ServiceRequest) {
  const student = signedIn(request);
  if (!student) return { errNo: 3, errMsg: '请先登录' };
  const data = roomFactsOf(request.query.get('lessonId') ?? '', student);
  return data ? { errNo: 0, data } : { errNo: 4, errMsg: '没有找到这节课' };
}

export const peer: Peer = {
  name: 'room',
  routes: [
    ...['enter', 'class', 'older'].map(page),
    assetsOf('room', '/student/room'),
    { method: 'GET', path: '/student/api/room/facts', answer: request => ({ body: facts(request) }) },
  ],
};
