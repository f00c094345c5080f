import type { ClassSignal } from '../../src/vocabulary';
import type { ClassRoom } from './class-room';

/** The most signals in one answer. Students have to ask for the rest. */
const PAGE_SIZE = 50;

/** The versions that one data centre gives to a class's messages. Each data centre counts from an offset of its own. */
export class MessageStream {
  constructor(private readonly versionOffset: number) {}

  /** The version after `count` messages. Before the first message it is 1 in every data centre. */
  versionAt(count: number): number {
    return count === 0 ? 1 : this.versionOffset + count + 1;
  }

  /** The messages after a version. The student then has `deliveredCount` messages. */
  messagesAfter({ messages }: ClassRoom, version: unknown) {
    const start = Math.max(0, Number(version) - 1 - this.versionOffset);
    const msg_list = messages.slice(start, start + PAGE_SIZE);
    const deliveredCount = start + msg_list.length;
    const has_more = deliveredCount < messages.length;
    return { deliveredCount, answer: { cur_ver_id: this.versionAt(deliveredCount), msg_list, has_more } };
  }
}

/** A numbered signal as it travels: its record as text, in which `data` is text again. */
export function toNoteEntry(signal: ClassSignal, signal_id: number) {
  return { signal_id, msg_data: JSON.stringify({ ...signal, data: JSON.stringify(signal.data ?? {}) }) };
}

/** The numbered signals after the one with this id. */
export function notesAfter({ notes }: ClassRoom, id: unknown) {
  const start = Number(id) || 0;
  const page = notes.slice(start, start + PAGE_SIZE);
  const msg_list = page.map((signal, index) => toNoteEntry(signal, start + index + 1));
  return { msg_list, has_more: start + page.length < notes.length };
}
