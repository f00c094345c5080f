import { type Clock, computerTime } from '../../src/signalling/clock';
import type { RoomConnection } from '../../src/signalling/protocol';
import type { ServiceAnswer, ServiceRequest } from '../server';
import { ClassRoom } from './class-room';
import { DataCentre } from './data-centre';
import { type Faults, NO_FAULTS } from './faults';
import { findOpenCourseware } from './open-courseware';
import { notesAfter, toNoteEntry } from './streams';
import { type StudentLine, streamIdOf } from './student-line';

const HOUR_MS = 3_600_000;

/** The intervals and limits by which the client checks its line. */
const INTERVALS_MS = {
  pingInterval: 5000,
  checkInterval: 15_000,
  ackSyncInterval: 10_000,
  notePingInterval: 3000,
  notePongTimeout: 8000,
  ackNoteSyncInterval: 10_000,
  waitNotetime: 1500,
  scsNoteInterval: 2000,
};

/** All classes that are held just now, and the servers that students reach them on. */
export class ClassServer {
  readonly faults: Faults = { ...NO_FAULTS };
  /** How long the signature with which a student connects is valid. Milliseconds. */
  signLifetimeMs = 12 * HOUR_MS;
  readonly intervals = { ...INTERVALS_MS };
  private readonly rooms = new Map<number, ClassRoom>();
  private readonly roomsBySign = new Map<string, ClassRoom>();
  private readonly centres: DataCentre[];
  private currentCentreIndex = 0;
  private origin = '';

  constructor(private readonly clock: Pick<Clock, 'now' | 'after'> = computerTime) {
    const createCentre = (tag: string, versionOffset: number) =>
      new DataCentre(tag, versionOffset, sign => this.roomOf(sign), this.faults, clock);
    // Clients remember versions from an earlier run of this service, so each run counts from a higher number: the time.
    const firstOffset = Math.floor(clock.now() / 1000);
    this.centres = [createCentre('ALI-north', firstOffset), createCentre('TX-south', firstOffset + 5000)];
  }

  /** `origin`: where the HTTP side is served. */
  async start(origin: string): Promise<void> {
    this.origin = origin;
    await Promise.all(this.centres.map(centre => centre.start()));
  }

  async close(): Promise<void> {
    for (const room of this.rooms.values()) room.stop();
    await Promise.all(this.centres.map(centre => centre.close()));
  }

  /** The class with this id. It is created when it is asked for the first time. */
  getRoom(liveRoomId: number | string): ClassRoom {
    const id = Number(liveRoomId);
    const room = this.rooms.get(id) ?? new ClassRoom(id, this.clock);
    this.rooms.set(id, room);
    return room;
  }

  /** The addresses and the signature with which a student connects. They come with the data of the class. */
  createLcsConfig(liveRoomId: number | string, lessonId: number | string = 0): RoomConnection[] {
    const room = this.getRoom(liveRoomId);
    if (Number(lessonId)) room.lessonId = Number(lessonId);
    // A class that begins comes last: the teacher's desk shows the first one that has students.
    if (room.studentCount === 0) this.rooms.delete(room.liveRoomId);
    this.rooms.set(room.liveRoomId, room);
    return [
      { liveRoomId: room.liveRoomId, lcsChannelId: streamIdOf(room), longConnSign: this.issueSign(room) },
    ];
  }

  get studentCount(): number {
    return this.centres.reduce((sum, { lines }) => sum + lines.size, 0);
  }

  /** Cuts the connections of all students, as when the network fails. */
  drop(): void {
    for (const centre of this.centres) centre.drop();
  }

  /** Makes all lines dead without closing them, as when a router forgets them: neither side notices. New lines work. */
  freeze(): void {
    for (const line of this.lines) line.freeze();
  }

  /** Moves the class to the other data centre without telling the students: they have to find out by themselves. */
  moveToOtherDataCentre(): void {
    this.currentCentreIndex = 1 - this.currentCentreIndex;
  }

  /** Asks all students' clients to connect again. */
  requestReconnect(): void {
    for (const line of this.lines) line.requestReconnect();
  }

  private get lines(): StudentLine[] {
    return this.centres.flatMap(({ lines }) => [...lines]);
  }

  get state() {
    const rooms = [...this.rooms.values()].map(room => {
      const { liveRoomId, lessonId, studentCount, isPlaying, messages, notes } = room;
      const latestSignals = [...messages.slice(-20), ...notes.slice(-20)];
      latestSignals.sort((a, b) => (b.time_produce ?? 0) - (a.time_produce ?? 0));
      return {
        liveRoomId,
        lessonId,
        studentCount,
        isPlaying,
        signalCount: messages.length + notes.length,
        latestSignals,
      };
    });
    return {
      rooms,
      students: this.studentCount,
      centre: this.centres[this.currentCentreIndex]!.tag,
      faults: this.faults,
    };
  }

  /** The HTTP side of a data centre: what students ask while they have no socket, and when they enter. */
  answer(centreIndex: number, requestName: string, request: ServiceRequest): ServiceAnswer {
    const { ignoresRequests, http, delayMs: delay } = this.faults;
    if (ignoresRequests || http === 'silent') return { hang: true };
    if (http === 'error') return { status: 502, body: 'bad gateway' };
    if (http === 'refusal') return { body: { errNo: 1 } };
    if (http === 'nonsense') return { body: '{"msg_list": [<html>' };
    const body = request.body.toString();
    const answers: Record<string, () => unknown> = {
      message: () => this.answerMessages(centreIndex, new URLSearchParams(body)),
      note: () => this.answerNotes(new URLSearchParams(body)),
      last: () => this.answerLastSignal(JSON.parse(body.slice('data='.length))),
      signals: () => this.answerSignals(JSON.parse(body.slice('data='.length))),
      ats: () => this.answerServers(JSON.parse(body)),
    };
    return { delay, body: answers[requestName]?.() ?? { errNo: 1 } };
  }

  private issueSign(room: ClassRoom) {
    const signAvailableTime = this.clock.now() + this.signLifetimeMs;
    const connSign = `leave-${room.liveRoomId}-${this.roomsBySign.size + 1}-${signAvailableTime}`;
    this.roomsBySign.set(connSign, room);
    const lcsAddress = `${this.origin}/lcs/${this.currentCentreIndex}`;
    const centreAddresses = {
      ...this.centres[this.currentCentreIndex]!.addresses,
      scsPathDomain: this.origin,
      scsUrl: `/lcs/${this.currentCentreIndex}/message`,
      noteUrl: `${lcsAddress}/note`,
      getlastsignalUrl: `${lcsAddress}/last`,
      getsignalsUrl: `${lcsAddress}/signals`,
      atsAddr: `${lcsAddress}/ats`,
      atsTimerInterval: 30_000,
    };
    return {
      connSign,
      signAvailableTime,
      product: 'kelt',
      ...this.intervals,
      idc: { idcList: [centreAddresses] },
    };
  }

  private roomOf(sign: string | null): ClassRoom | undefined {
    const expiryTime = Number(sign?.split('-').at(-1));
    return this.faults.refusesSignatures || expiryTime < this.clock.now()
      ? undefined
      : this.roomsBySign.get(sign ?? '');
  }

  private answerMessages(centreIndex: number, query: URLSearchParams) {
    const room = this.roomOf(query.get('secsign'));
    if (!room) return { sig_no: 0 };
    const { stream } = this.centres[centreIndex]!;
    return { sig_no: 50003, ...stream.messagesAfter(room, query.get('cur_ver_id')).answer };
  }

  private answerNotes(query: URLSearchParams) {
    const room = this.roomOf(query.get('secsign'));
    return room ? notesAfter(room, query.get('signal_id')) : { msg_list: [] };
  }

  private roomOfStream(streamid: unknown): ClassRoom {
    return this.getRoom(String(streamid).replace('stream-', ''));
  }

  private answerLastSignal({ streamid }: { streamid: string }) {
    const room = this.roomOfStream(streamid);
    const data = JSON.stringify({ interact_contain_id: [...findOpenCourseware(room.notes).keys()] });
    const lastEntry = { signal_id: room.notes.length, msg_data: JSON.stringify({ sig_no: 0, data }) };
    return {
      errNo: 0,
      data: { max_signal_id: room.notes.length, msg_list: room.notes.length ? [lastEntry] : [] },
    };
  }

  /** Answers with the signals of a single piece of courseware, so that students have to ask again for the others. */
  private answerSignals({ streamid, container_ids, pull_id }: Record<string, unknown>) {
    const { notes } = this.roomOfStream(streamid);
    const [coursewareName, ...next_ids] = container_ids as string[];
    const indexes = findOpenCourseware(notes).get(coursewareName!) ?? [];
    const msg_list = indexes.map(index => toNoteEntry(notes[index]!, index + 1));
    const paging = { has_more: next_ids.length > 0, next_ids, pre_signal_id: Number(pull_id) };
    return { errNo: 0, data: { msg_list, max_signal_id: notes.length, ...paging } };
  }

  /** Tells a student the servers of the class: the same as before, or others if the class has moved. */
  private answerServers({ token }: { token: string }) {
    const room = this.roomsBySign.get(token);
    return room ? { err_no: 0, data: JSON.stringify(this.issueSign(room)) } : { err_no: 1 };
  }
}
