/**
 * The teacher's live picture and voice. The desk's page has the camera and answers each student itself: this peer only
 * passes their offers on, and the rest goes from browser to browser. Students ask by WHEP, as they would ask a media
 * server.
 */
import { randomUUID } from 'node:crypto';
import { PassThrough } from 'node:stream';
import type { ClassRoom } from '../class/class-room';
import { type OnAir, SIGNAL } from '../class/lessons';
import type { LiveTeacher } from '../room-facts';
import type { Peer, ServiceAnswer, ServiceRequest } from '../server';
import { classServer } from './class';

/** What the service tells the desk. */
export interface DeskEvents {
  /** A student wants to watch. */
  offer: { studentId: string; sdp: string };
  /** A student has stopped watching. */
  leave: { studentId: string };
  /** Another page is on air in this class now. */
  replaced: object;
}

const OFF_AIR: OnAir = { picture: false, sound: false };
/** How long the desk has for an answer. */
const ANSWER_LIMIT_MS = 8000;

/** The page of a teacher who is on air. */
class Desk {
  readonly eventStream = new PassThrough();
  private readonly pendingOffers = new Map<string, (sdp: string) => void>();

  send<K extends keyof DeskEvents>(name: K, data: DeskEvents[K]): void {
    this.eventStream.write(`event: ${name}\ndata: ${JSON.stringify(data)}\n\n`);
  }

  /** Resolves to nothing if the page doesn't answer. */
  requestAnswer(studentId: string, sdp: string): Promise<string | undefined> {
    return new Promise(resolve => {
      this.pendingOffers.set(studentId, resolve);
      setTimeout(resolve, ANSWER_LIMIT_MS);
      this.send('offer', { studentId, sdp });
    });
  }

  takeAnswer({ studentId, sdp }: DeskEvents['offer']): void {
    this.pendingOffers.get(studentId)?.(sdp);
    this.pendingOffers.delete(studentId);
  }
}

/** By the id of the class. */
const desks = new Map<string, Desk>();
/** Students get this bearer token when they enter a class, and need it to watch. */
const token = randomUUID();

export function liveTeacherOf({ liveRoomId, messages }: ClassRoom): LiveTeacher {
  const lastSignal = messages.findLast(({ sig_no }) => sig_no === SIGNAL.onAir);
  const onAir = (lastSignal?.data as OnAir | undefined) ?? OFF_AIR;
  return { address: `/live/${liveRoomId}`, token, onAir, at: lastSignal?.time_produce ?? 0 };
}

function openDesk(liveRoomId: string): ServiceAnswer {
  const formerDesk = desks.get(liveRoomId);
  const desk = new Desk();
  formerDesk?.send('replaced', {});
  closeDesk(liveRoomId, formerDesk);
  desks.set(liveRoomId, desk);
  desk.eventStream.once('close', () => closeDesk(liveRoomId, desk));
  // The page's `EventSource` counts as open when the first bytes arrive. If it breaks off, it reconnects a second later.
  desk.eventStream.write('retry: 1000\n\n');
  return { headers: { 'content-type': 'text/event-stream' }, body: desk.eventStream };
}

function closeDesk(liveRoomId: string, desk: Desk | undefined): void {
  if (!desk || desks.get(liveRoomId) !== desk) return;
  desks.delete(liveRoomId);
  classServer.getRoom(liveRoomId).send({ sig_no: SIGNAL.onAir, data: { ...OFF_AIR } }, 'NORMAL');
}

async function answerWatcher(liveRoomId: string, { headers, body }: ServiceRequest): Promise<ServiceAnswer> {
  if (headers.authorization !== `Bearer ${token}`) return { status: 401 };
  const studentId = randomUUID();
  const desk = desks.get(liveRoomId);
  const answer = await desk?.requestAnswer(studentId, body.toString());
  if (!answer) {
    desk?.send('leave', { studentId });
    return { status: 404, body: 'nobody is on air' };
  }
  const location = `/live/${liveRoomId}/${studentId}`;
  return { status: 201, headers: { 'content-type': 'application/sdp', location }, body: answer };
}

export const peer: Peer = {
  name: 'live',
  routes: [
    {
      method: 'POST',
      path: /^\/live\/(\d+)$/,
      answer: (request, match) => answerWatcher(match![1]!, request),
    },
    { method: 'GET', path: /^\/live\/(\d+)\/desk$/, answer: (_request, match) => openDesk(match![1]!) },
    {
      method: 'POST',
      path: /^\/live\/(\d+)\/desk$/,
      answer(request, match) {
        desks.get(match![1]!)?.takeAnswer(request.json());
        return { status: 204 };
      },
    },
    {
      method: 'DELETE',
      path: /^\/live\/(\d+)\/([\w-]+)$/,
      answer(_request, match) {
        desks.get(match![1]!)?.send('leave', { studentId: match![2]! });
        return { status: 204 };
      },
    },
  ],
};
