import type { Clock } from '../../src/signalling/clock';
import type { ClassSignal } from '../../src/vocabulary';
import { answerBuiltFile, createAssetsRoute } from '../built-pages';
import type { Peer } from '../server';
import type { ClassChannel, ClassRoom, ScriptedSignal } from './class-room';
import { ClassServer } from './class-server';
import { type Faults, NO_FAULTS } from './faults';
import { lessons } from './lessons';

/** What the teacher's desk and tests can do to a class. The members can be combined. */
export interface TeacherAction {
  /** Live-room id of the class that `send`, `play` and `stop` are for. */
  room?: number;
  send?: ClassSignal | ClassSignal[];
  channel?: ClassChannel;
  /** A lesson's name, or the lesson itself. */
  play?: string | ScriptedSignal[];
  speed?: number;
  stop?: true;
  /** Faults that aren't named end. */
  faults?: Partial<Faults>;
  /** How long the signature of students who enter from now on is valid. Milliseconds. */
  signLifetime?: number;
  /** Cuts all lines. */
  drop?: true;
  /** Leaves all lines open, but dead. */
  freeze?: true;
  /** Moves the class to the other data centre. */
  move?: true;
  /** Asks all students to connect anew. */
  trouble?: true;
}

/** The class servers with their HTTP side, as a peer of the stand-in. */
export class ClassPeer implements Peer {
  readonly name = 'class';
  readonly server: ClassServer;

  constructor(clock?: Pick<Clock, 'now' | 'after'>) {
    this.server = new ClassServer(clock);
  }

  readonly routes: Peer['routes'] = [
    {
      method: 'GET',
      path: '/class/lcs-config',
      answer: ({ query }) => ({
        body: this.server.createLcsConfig(query.get('liveRoomId') ?? 0, query.get('lessonId') ?? 0),
      }),
    },
    { method: 'GET', path: '/class/state', answer: () => ({ body: this.server.state }) },
    { method: 'GET', path: '/teacher/', answer: () => answerBuiltFile('teacher', 'index.html') },
    createAssetsRoute('teacher', '/teacher'),
    {
      method: 'POST',
      path: /^\/lcs\/([01])\/(\w+)$/,
      answer: (request, match) => this.server.answer(Number(match![1]), match![2]!, request),
    },
    // The client's reports about its class: how well it was connected, and the signals that the in-house tests compare.
    { method: 'POST', path: '/kalvor/v2/scs', answer: () => ({ body: { errNo: 0 } }) },
    { method: 'POST', path: '/ulmo-interact/api/intermessage', answer: () => ({ body: { errNo: 0 } }) },
  ];

  control(change: Record<string, unknown>): void {
    this.act(change as TeacherAction);
  }

  act(action: TeacherAction): void {
    const { server } = this;
    if (action.faults) Object.assign(server.faults, NO_FAULTS, action.faults);
    if (action.room !== undefined) actInRoom(server.getRoom(action.room), action);
    if (action.signLifetime) server.signLifetimeMs = action.signLifetime;
    if (action.drop) server.drop();
    if (action.freeze) server.freeze();
    if (action.move) server.moveToOtherDataCentre();
    if (action.trouble) server.requestReconnect();
  }

  async start({ origin }: { origin: string }): Promise<() => Promise<void>> {
    await this.server.start(origin);
    return () => this.server.close();
  }
}

function actInRoom(room: ClassRoom, { stop, send, channel, play, speed }: TeacherAction): void {
  if (stop) room.stop();
  for (const signal of [send ?? []].flat()) room.send(signal, channel);
  if (play) room.play(typeof play === 'string' ? (lessons[play]?.() ?? []) : play, { speed });
}
