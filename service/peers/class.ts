/** The class servers and the teacher: signals of a lesson over sockets and HTTP, faults at the press of a switch. */
import type { ClassSignal } from '../../src/vocabulary';
import type { ClassChannel, ScriptedSignal } from '../class/class-room';
import { ClassServer } from '../class/class-server';
import { type Faults, NO_FAULTS } from '../class/faults';
import { lessons } from '../class/lessons';
import type { Peer } from '../server';

export let classServer = new ClassServer();

/** What the teacher's desk and tests may ask, all at once if they like. */
export interface TeacherAction {
  /** Live-room id of the class that `send`, `play` and `stop` are for. */
  room?: number;
  send?: ClassSignal | ClassSignal[];
  channel?: ClassChannel;
  /** A lesson's name, or the lesson itself. */
  play?: string | ScriptedSignal[];
  speed?: number;
  stop?: true;
  faults?: Partial<Faults>;
  /** Cuts all lines; moves the class to the other data centre; asks everybody to connect anew. */
  drop?: true;
  move?: true;
  trouble?: true;
}

export function act({ room, send, channel, play, speed, ...action }: TeacherAction): void {
  const classRoom = classServer.room(room ?? 0);
  if (action.faults) Object.assign(classServer.faults, NO_FAULTS, action.faults);
  if (action.stop) classRoom.stop();
  for (const signal of [send ?? []].flat()) classRoom.send(signal, channel);
  if (play) classRoom.play(typeof play === 'string' ? (lessons[play] ?? []) : play, { speed });
  if (action.drop) classServer.drop();
  if (action.move) classServer.move();
  if (action.trouble) classServer.tellTrouble();
}

export const peer: Peer = {
  name: 'class',
  routes: [
    {
      method: 'GET',
      path: '/class/lcs-config',
      answer: ({ query }) => ({
        body: classServer.lcsConfig(query.get('liveRoomId') ?? 0, query.get('lessonId') ?? 0),
      }),
    },
    { method: 'GET', path: '/class/state', answer: () => ({ body: classServer.state }) },
    {
      method: 'POST',
      path: /^\/lcs\/([01])\/(\w+)$/,
      answer: (request, match) => classServer.answer(Number(match![1]), match![2]!, request),
    },
  ],
  control: change => act(change as TeacherAction),
  async start(service) {
    classServer = new ClassServer();
    await classServer.start(service.origin);
    return () => classServer.close();
  },
};
