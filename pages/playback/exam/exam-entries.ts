/** An exam's questions as the student sees them: one after the other, with the earlier answers. */
import type { EarlierAnswer, ExamQuestion, ExamResult } from './paper';

export const MULTIPLE_CHOICE = 2;
/** A text with blanks, each of which is a question. */
const FILL_IN_BLANKS = 14;

export interface ExamQuestionEntry {
  /** No question, but the text that the next ones share. */
  hasSubQuestion: boolean;
  subjectTypeName: string;
  topicType: number;
  question: ExamQuestion['question'];
  tid: string;
  title: string;
  number: number;
  selectedOption: string[];
  isSign: boolean;
  littleTid: string;
  isLittle: 0 | 1;
  isCorrect: boolean;
  isCollect: boolean;
  analysis: string;
  /** The names of what it teaches. */
  point: string;
}

/** The service writes both 1 and true. */
const isSet = (value: unknown) => Number(value) === 1;

function entryOf(question: ExamQuestion, isLittle: 0 | 1 = 0): ExamQuestionEntry {
  return {
    hasSubQuestion: Boolean(question.hasquestionList),
    subjectTypeName: question.subjectTypeName,
    topicType: Number(question.topicType),
    question: question.question ?? null,
    tid: question.tid,
    title: question.title,
    number: 0,
    selectedOption: [],
    isSign: false,
    littleTid: question.littleTid ?? '',
    isLittle,
    isCorrect: false,
    isCollect: false,
    analysis: question.analysis ?? '',
    point: (question.pointList ?? []).map(({ title }) => title).join(''),
  };
}

/** Both lists have one entry for each question, in order. `collectionList` says what is in the book of mistakes. */
export function createExamEntries(
  subject: readonly ExamQuestion[],
  answers?: readonly EarlierAnswer[] | null,
  collectionList?: ExamResult['collectionList'],
): ExamQuestionEntry[] {
  let number = 0;
  const createNumberedEntry = (question: ExamQuestion, isLittle: 0 | 1 = 0): ExamQuestionEntry => {
    const { userAnswer, isSign, correct } = answers?.[number] ?? {};
    const isCollect = isSet(collectionList?.[number]?.isCollection);
    number += 1;
    const selectedOption = [...(userAnswer ?? '')].sort();
    const answerFields = {
      number,
      selectedOption,
      isSign: isSet(isSign),
      isCorrect: isSet(correct),
      isCollect,
    };
    return { ...entryOf(question, isLittle), ...answerFields };
  };
  return subject.flatMap(question => {
    if (!question.hasquestionList) return [createNumberedEntry(question)];
    const hasBlanks = Number(question.topicType) === FILL_IN_BLANKS;
    const subEntries = (question.subquestionlist ?? []).map((subQuestion, index) =>
      createNumberedEntry(hasBlanks ? { ...subQuestion, title: `第${index + 1}个空` } : subQuestion, 1),
    );
    return [entryOf(question), ...subEntries];
  });
}

/** A question with those beneath it. */
export function blocksOf(entries: readonly ExamQuestionEntry[]): ExamQuestionEntry[][] {
  const blocks: ExamQuestionEntry[][] = [];
  for (const entry of entries) {
    if (entry.isLittle && blocks.length > 0) blocks.at(-1)!.push(entry);
    else blocks.push([entry]);
  }
  return blocks;
}

export const questionsOf = (entries: readonly ExamQuestionEntry[]) =>
  entries.filter(({ hasSubQuestion }) => !hasSubQuestion);

/** What the service keeps of the answers. */
export const toServiceAnswers = (entries: readonly ExamQuestionEntry[]) =>
  questionsOf(entries).map(entry => ({
    tid: entry.tid,
    isLittle: entry.isLittle,
    littleTid: entry.littleTid,
    userAnswer: entry.selectedOption.join(''),
    isSign: entry.isSign ? 1 : 0,
    topicType: entry.topicType,
    topicTypeName: entry.subjectTypeName,
    num: entry.number,
  }));
