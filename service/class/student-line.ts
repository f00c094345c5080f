import type { Socket } from 'node:net';
import type { WebSocket } from 'ws';
import type { Clock } from '../../src/signalling/clock';
import { FRAME, PING_MESSAGE, PONG_MESSAGE } from '../../src/signalling/protocol';
import type { ClassChannel, ClassRoom } from './class-room';
import type { Faults } from './faults';
import { type MessageStream, notesAfter, toNoteEntry } from './streams';

interface Pull {
  cur_ver_id?: number;
}

/** One student's socket, as the class server sees it. */
export class StudentLine {
  private deliveredMessageCount = 0;
  private heldBackNote: object | undefined;
  private isFrozen = false;
  private readonly stopListening: () => void;

  constructor(
    private readonly socket: WebSocket,
    private readonly tcpSocket: Socket,
    private readonly room: ClassRoom,
    private readonly stream: MessageStream,
    private readonly faults: Faults,
    private readonly clock: Pick<Clock, 'after'>,
  ) {
    this.stopListening = room.onSignal((channel, count) => this.push(channel, count));
    socket.on('message', content => this.answer(String(content)));
    socket.on('close', () => this.stopListening());
    socket.on('error', () => this.stopListening());
  }

  /** Cuts the line without a closing frame, as when the network fails. */
  drop(): void {
    this.tcpSocket.destroy();
  }

  freeze(): void {
    this.isFrozen = true;
  }

  requestReconnect(): void {
    this.send({ sig_no: FRAME.SERVESTATE, err_no: 1 });
  }

  private answer(text: string): void {
    if (text === PING_MESSAGE) this.send(PONG_MESSAGE);
    else this.answerPull(JSON.parse(text));
  }

  private answerPull({ sig_no, data, pull_id }: { sig_no: number; data?: Pull; pull_id?: number }): void {
    if (sig_no === FRAME.PULLMESSAGE) {
      const page = this.stream.messagesAfter(this.room, data?.cur_ver_id);
      this.deliveredMessageCount = page.deliveredCount;
      this.sendPullAnswer({ sig_no: FRAME.MESSAGE, ...page.answer });
    } else if (sig_no === FRAME.COMPENSTATEPULLMESSAGE) {
      const answer = this.faults.hidesSignalsFromPulls ? { msg_list: [] } : notesAfter(this.room, pull_id);
      this.sendPullAnswer({ sig_no: FRAME.COMPENSTATEDATAMESSAGE, ...answer });
    }
  }

  private sendPullAnswer(frame: object): void {
    const { pullDelayMs } = this.faults;
    if (pullDelayMs) this.clock.after(pullDelayMs, () => this.send(frame));
    else this.send(frame);
  }

  private push(channel: ClassChannel, count: number): void {
    if (this.faults.withholdsPushes) return;
    if (channel === 'NOTE') this.pushNote(count);
    else this.pushMessage(count);
  }

  /** Sends the message itself to a student who has all earlier ones, or soon will. Others get a hint to ask for it. */
  private pushMessage(count: number): void {
    if (this.deliveredMessageCount === count - 1 || this.faults.pullDelayMs) {
      this.deliveredMessageCount = count;
      const cur_ver_id = this.stream.versionAt(count);
      this.send({ sig_no: FRAME.SERVERPUSH, cur_ver_id, msg_list: [this.room.messages[count - 1]] });
    } else {
      this.send({ sig_no: FRAME.PUSHMESSAGE });
    }
  }

  private pushNote(count: number): void {
    const entry = toNoteEntry(this.room.notes[count - 1]!, count);
    const frame = { sig_no: FRAME.COMPENSTATEMESSAGE, streamid: streamIdOf(this.room), ...entry };
    const earlierNote = this.heldBackNote;
    this.heldBackNote = undefined;
    if (earlierNote) {
      this.send(frame);
      this.send(earlierNote);
    } else if (this.faults.reordersSignals) {
      this.heldBackNote = frame;
    } else {
      this.send(frame);
    }
  }

  private send(frame: object | string): void {
    const { ignoresRequests, losesFrames, truncatesNextFrame, sendsTwice, delayMs, addsStrayEntries } =
      this.faults;
    const text =
      typeof frame === 'string' ? frame : addsStrayEntries ? withLitter(frame) : JSON.stringify(frame);
    const transmit = () => {
      for (let copy = 0; copy < (sendsTwice ? 2 : 1); copy++) this.socket.send(text);
    };
    if (ignoresRequests || losesFrames || this.isFrozen) return;
    if (truncatesNextFrame) this.sendHalf(text);
    else if (delayMs) this.clock.after(delayMs, transmit);
    else transmit();
  }

  private sendHalf(text: string): void {
    this.faults.truncatesNextFrame = false;
    const content = Buffer.from(text);
    const frameHeader = Buffer.from([0x81, 126, content.length >> 8, content.length & 0xff]);
    this.tcpSocket.write(Buffer.concat([frameHeader, content.subarray(0, content.length / 2)]), () =>
      this.drop(),
    );
  }
}

/** It nests so deep that `JSON.parse` reads it, but `JSON.stringify` fails with the result. */
const DEEPLY_NESTED_JSON = `${'{"a":'.repeat(9999)}0${'}'.repeat(9999)}`;

function withLitter(frame: { msg_list?: unknown[] }): string {
  if (!frame.msg_list) return JSON.stringify(frame);
  // `2 ** 53` is so large that adding 1 doesn't change it.
  const litter = [
    null,
    'null',
    7,
    { signal_id: 2 ** 53 },
    { signal_id: { toString: 0 } },
    'DEEPLY_NESTED_JSON',
  ];
  const text = JSON.stringify({ ...frame, msg_list: [...litter, ...frame.msg_list] });
  return text.replace('"DEEPLY_NESTED_JSON"', DEEPLY_NESTED_JSON);
}

export const streamIdOf = ({ liveRoomId }: ClassRoom) => `stream-${liveRoomId}`;
