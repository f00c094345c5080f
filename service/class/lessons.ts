import type { ScriptedSignal } from './class-room';

/** Signal numbers of the stand-in's lessons. */
export const SIGNAL = {
  /** The class begins or ends: {status: 1 | 2}. */
  lessonStatus: 31001,
  /** Somebody says something to all: {name, text}. */
  chat: 31002,
  /** A star for a student or for all: {uid?, stars}. */
  praise: 31003,
  /** Hands may be raised: {on}. */
  handsUp: 31004,
} as const;

const say = (at: number, text: string, name = '林老师'): ScriptedSignal => ({
  at,
  channel: 'NORMAL',
  signal: { sig_no: SIGNAL.chat, data: { name, text } },
});

/** Lessons that play themselves, by name. */
export const lessons: Record<string, ScriptedSignal[]> = {
  greeting: [
    { at: 0, signal: { sig_no: SIGNAL.lessonStatus, data: { status: 1 } } },
    say(1, '同学们好，欢迎来到课堂！'),
    say(4, '今天我们一起认识图形的周长。'),
    say(8, '准备好了就举手吧。'),
    { at: 9, signal: { sig_no: SIGNAL.handsUp, data: { on: true } } },
    { at: 14, signal: { sig_no: SIGNAL.handsUp, data: { on: false } } },
    { at: 15, signal: { sig_no: SIGNAL.praise, data: { stars: 1 } } },
  ],
};
