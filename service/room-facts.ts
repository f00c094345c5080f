/** What the classroom's page asks first: the lesson, its teacher, and who sits in class. */
import type { OnAir } from './class/lessons';
import { createPerimeterSignals, type LessonSignal } from './courseware/lesson';
import { type Lesson, listWeekLessons, liveRoomIdOf } from './week';

export interface Classmate {
  uid: string;
  name: string;
  stars: number;
  colour: string;
}
export type ChatMessage = {
  id?: string | number;
  uid?: string;
  name: string;
  text: string;
};
/** A question of a recorded lesson: when it opens, and how long it stays open. Seconds. */
export interface RecordedQuestion {
  at: number;
  openSeconds: number;
  interactId: number;
}
export interface Recording {
  seconds: number;
  questions: RecordedQuestion[];
  /** When each page of the lesson comes, after its cover. */
  pages: { at: number; page: number }[];
}
/** Where the class finds its teacher's live stream, and the last `OnAir` signal with its time. */
export interface LiveTeacher {
  address: string;
  token: string;
  onAir: OnAir;
  at: number;
}
export interface RoomFacts extends Omit<Lesson, 'enter'> {
  liveRoomId: string;
  /** What the teacher says between two pieces of courseware. */
  talk: string[];
  /** What an AI lesson plays by itself. */
  recording?: Recording;
  /** The student comes first, then the others. */
  classmates: Classmate[];
  /** The addresses and the signature with which the student connects to the class server. */
  lcsConfig: unknown[];
  /** What the class has written so far. */
  chat: ChatMessage[];
  live: LiveTeacher;
}

/** How long a recording goes on after its last signal. */
const SECONDS_AFTER_LAST_SIGNAL = 20;

const COLOURS = ['#ff7a59', '#30868c', '#7a6ff0', '#e59b17', '#3b8fd0', '#c55d9b', '#47a86b'];
const NAMES = ['乐乐', '朵朵', '浩然', '思远', '可可', '依依'];

const TALK: Record<string, string[]> = {
  数学: [
    '围成一个图形的所有边长加起来，就是它的周长。',
    '沿着图形的边走一圈，走了多长，周长就是多长。',
    '长方形有两条长、两条宽，可以怎么算得快一些？',
    '想好了就举手告诉我吧。',
  ],
  英语: [
    'Hello, everyone! Welcome to the zoo.',
    'Look! The monkey is eating a banana.',
    'Can you say it with me?',
  ],
  科学: ['种子不会走路，可是它们会旅行。', '蒲公英的种子有一把小伞。', '苍耳喜欢挂在小动物的毛上。'],
};

/** The facts that stay the same while the class runs. */
export type LessonFacts = Omit<RoomFacts, 'lcsConfig' | 'chat' | 'live'>;

export function lessonFactsOf(
  lessonId: string,
  student: { uid: string; name: string },
): LessonFacts | undefined {
  const lesson = listWeekLessons(new Date(), '').find(entry => entry.lessonId === lessonId);
  if (!lesson) return undefined;
  const { enter: _, ...facts } = lesson;
  const otherClassmates = NAMES.map((name, index) => ({
    uid: `20${index}`,
    name,
    stars: (index * 5) % 4,
    colour: COLOURS[index]!,
  }));
  const me = { uid: student.uid, name: student.name, stars: 0, colour: COLOURS.at(-1)! };
  return {
    ...facts,
    liveRoomId: liveRoomIdOf(lessonId),
    talk: TALK[lesson.subject] ?? ['同学们好，我们开始上课。'],
    ...(lesson.kind === 'ai' && { recording: recordingOf(aiSignals) }),
    classmates: [me, ...otherClassmates],
  };
}

/** The signals of the AI lesson, as they were recorded. */
export const aiSignals = createPerimeterSignals(700);

function recordingOf(signals: readonly LessonSignal[]): Recording {
  const isQuestion = (
    signal: LessonSignal['signal'],
  ): signal is { sig_no: number; data: { interactId: number } } => 'interactId' in signal.data;
  const questions = signals.flatMap(({ at, signal }, index) =>
    isQuestion(signal)
      ? [{ at, openSeconds: signals[index + 1]!.at - at, interactId: signal.data.interactId }]
      : [],
  );
  const pages = signals.flatMap(({ at, signal: { data } }) =>
    typeof data.page === 'number' ? [{ at, page: data.page }] : [],
  );
  return { seconds: signals.at(-1)!.at + SECONDS_AFTER_LAST_SIGNAL, questions, pages };
}
