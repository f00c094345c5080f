/** Reads what the class servers send. Nothing here throws. */

import { logDroppedSignal } from '../base/log/dropped-signals';
import { SocketServiceLog } from '../base/log/logger';
import { isObject } from '../base/tools/type-guards';
import type { ClassSignal } from '../vocabulary';
import { parseJson } from '../vocabulary/parse-json';
import type { NoteEntry, ServerFrame } from './protocol';

/** Parses a frame. Text that isn't a JSON object, such as a heartbeat, is returned as it is. */
export function formatMsg({ data }: { data: string }): ServerFrame | string {
  if (data === '') return {};
  const frame = parseJson<unknown>(data, undefined);
  return isObject(frame) ? frame : data;
}

/** A value that nests some thousand levels deep can't be written as JSON, neither for the log nor for a page. */
const MAX_DEPTH = 500;

/**
 * Whether code that handles a signal would fail at this value, and lose the signals that came with it. The service may pass
 * on whatever a student sends. A record with a member "toString" can't be made into text, not even for the log.
 */
export const isHarmful = (value: unknown, level = 0): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (level === MAX_DEPTH ||
    Object.hasOwn(value, 'toString') ||
    Object.values(value).some(member => isHarmful(member, level + 1)));

/** Reads a signal that may be JSON text. Returns nothing if it is no record, or would do harm. */
export function readSignal(value: unknown, onError: (error: unknown) => void): ClassSignal | undefined {
  const signal = typeof value === 'string' ? parseJson<unknown>(value, undefined, onError) : value;
  return isObject(signal) && !isHarmful(signal) ? (signal as unknown as ClassSignal) : undefined;
}

/** A list of signals of which some may be JSON text; those that can't be read are left out. */
export function msgListStructure(list: unknown): ClassSignal[] {
  if (!Array.isArray(list)) {
    SocketServiceLog.info('msgListStructure ', typeof list);
    return [];
  }
  return list.flatMap(member => {
    const onError = () => SocketServiceLog.error('msgListStructure JSON parse ERROR', member);
    const signal = readSignal(member, onError);
    if (signal) return [signal];
    logDroppedSignal('NormalChannel', {}, "a message can't be read");
    return [];
  });
}

/** Parses JSON text. Returns any other value as it is, and also text whose value would do harm. */
function decodeJson(value: unknown): unknown {
  if (typeof value !== 'string' || value === '') return value;
  const result = parseJson<unknown>(value, value, error => SocketServiceLog.error('parseDeepData: ', error));
  return isHarmful(result) ? value : result;
}

/** Parses a record that may be JSON text, and its `data`, which may be JSON text in turn. */
export function parseDeepData(value: unknown): unknown {
  const record = decodeJson(value);
  return isObject(record) && typeof record.data === 'string'
    ? { ...record, data: decodeJson(record.data) }
    : record;
}

/** The signals of notes, each with its number; those that can't be read are left out. */
export function readNoteSignals(entries: NoteEntry[]): ClassSignal[] {
  return entries.flatMap(({ msg_data, signal_id }) => {
    const signal = parseDeepData(msg_data);
    if (isObject(signal)) return [{ ...(signal as ClassSignal), sig_id: Number(signal_id) }];
    logDroppedSignal('NoteChannel', {}, `note ${signal_id} can't be read`);
    return [];
  });
}

/**
 * What the last signal of a stream says about the interactions that were open. The service's answer begins with that
 * signal.
 */
export function formatMsgList(list: NoteEntry[]): {
  signal_id?: number | string;
  interact_contain_id: unknown[];
} {
  const [last] = list;
  if (!last) return { interact_contain_id: [] };
  const { signal_id } = last;
  try {
    const { data } = JSON.parse(String(last.msg_data));
    const { interact_contain_id: ids = [] } = typeof data === 'string' ? JSON.parse(data) : data;
    const parsedIds = typeof ids === 'string' ? JSON.parse(ids) : ids;
    return {
      signal_id,
      interact_contain_id: Array.isArray(parsedIds) && !isHarmful(parsedIds) ? parsedIds : [],
    };
  } catch (error) {
    SocketServiceLog.error('parseError', error);
    return { signal_id, interact_contain_id: [] };
  }
}

/** The notes in a frame or HTTP answer. Entries without a number are left out. */
export function readNoteEntries(list: unknown): NoteEntry[] {
  if (!Array.isArray(list)) return [];
  return list.filter(entry => {
    const id = isObject(entry) ? entry.signal_id : undefined;
    const hasNumber = /^(number|string)$/.test(typeof id) && Number.isSafeInteger(Number(id));
    if (!hasNumber) logDroppedSignal('NoteChannel', {}, 'a note has no number');
    return hasNumber;
  });
}
