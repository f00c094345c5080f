/** Questions that travel as packages instead of in the teacher's signals. */
import { type CoursewareName, coursewareNames, packedQuestionTypeOf, signalNumberOf } from './catalogue';
import type { LessonSignal } from './lesson';

export interface PackedQuestion {
  /** The number by which a signal names the question's package. */
  tid: number;
  /** Seconds from the start of the lesson. */
  at: number;
  sourceType: number;
  question: unknown;
}

/** Takes the questions out of a lesson's signals: each signal names the package of its question instead. */
export function packQuestions(lesson: LessonSignal[]) {
  const questions: PackedQuestion[] = [];
  const signals = lesson.map(step => {
    const { question, ...data } = step.signal.data as { interactId: number; question?: unknown };
    const name = coursewareOpenedBy(step.signal.sig_no);
    if (!question || !name) return step;
    const tid = data.interactId;
    questions.push({ tid, at: step.at, sourceType: packedQuestionTypeOf(name), question });
    return { ...step, signal: { ...step.signal, data: { ...data, tid } } };
  });
  return { signals, questions };
}

const coursewareOpenedBy = (openingNumber: number): CoursewareName | undefined =>
  coursewareNames.find(name => signalNumberOf(name, 'Bootstrap') === openingNumber);
