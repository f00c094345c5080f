import type { Socket } from 'node:net';
import type { WebSocket } from 'ws';
import type { Clock } from '../../src/signalling/clock';
import { FRAME, PING_MESSAGE, PONG_MESSAGE } from '../../src/signalling/protocol';
import type { ClassChannel, ClassRoom } from './class-room';
import type { Faults } from './faults';
import { type MessageStream, noteEntry, notesAfter } from './streams';

interface Pull {
  cur_ver_id?: number;
}

/** One student's socket, as the class server sees it. */
export class StudentLine {
  /** How many messages this student has been given. */
  private given = 0;
  private heldBack: object | undefined;
  private isFrozen = false;
  private readonly leave: () => void;

  constructor(
    private readonly socket: WebSocket,
    private readonly wire: Socket,
    private readonly room: ClassRoom,
    private readonly stream: MessageStream,
    private readonly faults: Faults,
    private readonly clock: Pick<Clock, 'after'>,
  ) {
    this.leave = room.onSignal((channel, count) => this.push(channel, count));
    socket.on('message', content => this.answer(String(content)));
    socket.on('close', () => this.leave());
    socket.on('error', () => this.leave());
  }

  /** Cuts the line without a closing frame, as when the network fails. */
  drop(): void {
    this.wire.destroy();
  }

  freeze(): void {
    this.isFrozen = true;
  }

  tellTrouble(): void {
    this.send({ sig_no: FRAME.SERVESTATE, err_no: 1 });
  }

  private answer(text: string): void {
    if (text === PING_MESSAGE) this.send(PONG_MESSAGE);
    else this.answerPull(JSON.parse(text));
  }

  private answerPull({ sig_no, data, pull_id }: { sig_no: number; data?: Pull; pull_id?: number }): void {
    if (sig_no === FRAME.PULLMESSAGE) {
      const page = this.stream.after(this.room, data?.cur_ver_id);
      this.given = page.end;
      this.answerLate({ sig_no: FRAME.MESSAGE, ...page.answer });
    } else if (sig_no === FRAME.COMPENSTATEPULLMESSAGE) {
      const answer = this.faults.unaware ? { msg_list: [] } : notesAfter(this.room, pull_id);
      this.answerLate({ sig_no: FRAME.COMPENSTATEDATAMESSAGE, ...answer });
    }
  }

  private answerLate(frame: object): void {
    const { overtaken } = this.faults;
    if (overtaken) this.clock.after(overtaken, () => this.send(frame));
    else this.send(frame);
  }

  private push(channel: ClassChannel, count: number): void {
    if (this.faults.unpushed) return;
    if (channel === 'NOTE') this.pushNote(count);
    else this.pushMessage(count);
  }

  /** Sends the message itself to a student who has all earlier ones, or soon will. Others get a hint to ask for it. */
  private pushMessage(count: number): void {
    if (this.given === count - 1 || this.faults.overtaken) {
      this.given = count;
      const cur_ver_id = this.stream.versionAt(count);
      this.send({ sig_no: FRAME.SERVERPUSH, cur_ver_id, msg_list: [this.room.messages[count - 1]] });
    } else {
      this.send({ sig_no: FRAME.PUSHMESSAGE });
    }
  }

  private pushNote(count: number): void {
    const entry = noteEntry(this.room.notes[count - 1]!, count);
    const frame = { sig_no: FRAME.COMPENSTATEMESSAGE, streamid: streamOf(this.room), ...entry };
    const waited = this.heldBack;
    this.heldBack = undefined;
    if (waited) {
      this.send(frame);
      this.send(waited);
    } else if (this.faults.shuffled) {
      this.heldBack = frame;
    } else {
      this.send(frame);
    }
  }

  private send(frame: object | string): void {
    const { silent, mute, half, twice, late, littered } = this.faults;
    const text = typeof frame === 'string' ? frame : littered ? withLitter(frame) : JSON.stringify(frame);
    const go = () => {
      for (let copy = 0; copy < (twice ? 2 : 1); copy++) this.socket.send(text);
    };
    if (silent || mute || this.isFrozen) return;
    if (half) this.sendHalf(text);
    else if (late) this.clock.after(late, go);
    else go();
  }

  private sendHalf(text: string): void {
    this.faults.half = false;
    const content = Buffer.from(text);
    const head = Buffer.from([0x81, 126, content.length >> 8, content.length & 0xff]);
    this.wire.write(Buffer.concat([head, content.subarray(0, content.length / 2)]), () => this.drop());
  }
}

/** It nests so deep that `JSON.parse` reads it, but `JSON.stringify` fails with the result. */
const ABYSS = `${'{"a":'.repeat(9999)}0${'}'.repeat(9999)}`;

function withLitter(frame: { msg_list?: unknown[] }): string {
  if (!frame.msg_list) return JSON.stringify(frame);
  // `2 ** 53` is so large that adding 1 doesn't change it.
  const litter = [null, 'null', 7, { signal_id: 2 ** 53 }, { signal_id: { toString: 0 } }, 'ABYSS'];
  const text = JSON.stringify({ ...frame, msg_list: [...litter, ...frame.msg_list] });
  return text.replace('"ABYSS"', ABYSS);
}

export const streamOf = ({ liveRoomId }: ClassRoom) => `stream-${liveRoomId}`;
