import type { ClassSignal } from '../../src/vocabulary';
import type { ClassRoom } from './class-room';

/** Answers hold no more than this; the rest has to be asked for. */
const PAGE = 50;

/** How one data centre counts a class's messages. Each counts from a place of its own. */
export class MessageStream {
  constructor(private readonly offset: number) {}

  /** 1 is the beginning everywhere. */
  versionAt(count: number): number {
    return count === 0 ? 1 : this.offset + count + 1;
  }

  /** What came after a version; `end`: how many messages the student has then. */
  after({ messages }: ClassRoom, version: unknown) {
    const start = Math.max(0, Number(version) - 1 - this.offset);
    const msg_list = messages.slice(start, start + PAGE);
    const end = start + msg_list.length;
    return { end, answer: { cur_ver_id: this.versionAt(end), msg_list, has_more: end < messages.length } };
  }
}

/** A numbered signal as it travels: its record as text, in which `data` is text again. */
export function noteEntry(signal: ClassSignal, signal_id: number) {
  return { signal_id, msg_data: JSON.stringify({ ...signal, data: JSON.stringify(signal.data ?? {}) }) };
}

/** The numbered signals after one. */
export function notesAfter({ notes }: ClassRoom, id: unknown) {
  const start = Number(id) || 0;
  const page = notes.slice(start, start + PAGE);
  const msg_list = page.map((signal, place) => noteEntry(signal, start + place + 1));
  return { msg_list, has_more: start + page.length < notes.length };
}
