import { createPerimeterSignals, createQuestionId, FENCE_SOLUTION } from '../courseware/lesson';
import { listWeekLessons } from '../week';
import type { ScriptedSignal } from './class-room';
import { overlaySignals } from './overlay-signals';

/** Signal numbers of the stand-in's lessons. */
export const SIGNAL = {
  /** The class begins or ends: {status: 1 | 2}. */
  lessonStatus: 30001,
  /** Somebody says something to all: {name, text}. */
  chat: 30002,
  /** A star for a student or for all: {uid?, stars}. */
  praise: 30003,
  /** Hands may be raised: {on}. */
  handsUp: 30004,
  /** Shows an overlay over the lesson: an `OverlaySignal`. */
  overlay: 30005,
  /** Students learn whether their answers were right: {interactId, solution}. */
  result: 30006,
  /** The lesson goes on in another room: {enter}, its address. */
  nextRoom: 30007,
  /** The same as `overlay` in an AI class: an `AiUIInjectMessage`. */
  aiOverlay: 30008,
  /** The teacher's picture or sound has been turned on or off: an `OnAir`. */
  onAir: 30009,
} as const;

/** Whether the teacher can be seen and heard live. Without either, the class has a drawn teacher. */
export interface OnAir {
  picture: boolean;
  sound: boolean;
}

const createChatStep = (at: number, text: string, name = '林老师'): ScriptedSignal => ({
  at,
  channel: 'NORMAL',
  signal: { sig_no: SIGNAL.chat, data: { name, text } },
});

const greeting: ScriptedSignal[] = [
  { at: 0, signal: { sig_no: SIGNAL.lessonStatus, data: { status: 1 } } },
  createChatStep(1, '同学们好，欢迎来到课堂！'),
  createChatStep(4, '今天我们一起认识图形的周长。'),
  createChatStep(8, '准备好了就举手吧。'),
  { at: 9, signal: { sig_no: SIGNAL.handsUp, data: { on: true } } },
  { at: 14, signal: { sig_no: SIGNAL.handsUp, data: { on: false } } },
  { at: 15, signal: { sig_no: SIGNAL.praise, data: { stars: 1 } } },
];

/** Leads the class into a lesson of another teacher. */
export function createNextRoomSignal(origin: string) {
  const { enter } = listWeekLessons(new Date(), origin).find(
    ({ kind, teacher }) => kind === 'live' && teacher === '何老师',
  )!;
  return { sig_no: SIGNAL.nextRoom, data: { enter } };
}

const postpone = (seconds: number, script: ScriptedSignal[]) =>
  script.map(step => ({ ...step, at: step.at + seconds }));

/** What the students see over the lesson about perimeters. */
const createOverlayScript = (fenceId: number): ScriptedSignal[] => [
  { at: 13, signal: { sig_no: SIGNAL.overlay, data: overlaySignals.敲黑板 } },
  { at: 60, signal: { sig_no: SIGNAL.result, data: { interactId: fenceId, solution: FENCE_SOLUTION } } },
  { at: 150, signal: { sig_no: SIGNAL.overlay, data: overlaySignals.老师点赞 } },
];

function createPerimeterScript(): ScriptedSignal[] {
  const fenceId = createQuestionId();
  const lesson = [...(createPerimeterSignals(fenceId) as ScriptedSignal[]), ...createOverlayScript(fenceId)];
  return [...greeting, ...postpone(16, lesson)].sort((a, b) => a.at - b.at);
}

/** Lessons that play themselves, by name. */
export const lessons: Record<string, () => ScriptedSignal[]> = {
  greeting: () => greeting,
  perimeter: createPerimeterScript,
};
