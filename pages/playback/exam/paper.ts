/** An exam's paper and its result, as the service has them. */

export interface ExamQuestion {
  tid: string;
  /** The id of a question beneath another one. */
  littleTid?: string;
  topicType: number;
  subjectTypeName: string;
  /** These texts hold markup. */
  title: string;
  question: { questionoptions?: { select: string; content: string }[]; choose?: string } | null;
  analysis?: string;
  pointList?: { title: string }[];
  /** Not 0: the text that the questions beneath it share. */
  hasquestionList?: number;
  subquestionlist?: ExamQuestion[];
}

/** Lists of answers have one entry for each question, in the order of the paper. */
export interface EarlierAnswer {
  /** Letters. */
  userAnswer?: string;
  isSign?: number;
  correct?: number | boolean;
}

export interface AnswerCell extends EarlierAnswer {
  tid: string;
  littleTid?: string;
}

export interface ExamResult {
  basicInfo: { rank: 'S' | 'A' | 'B' | 'C' | 'D'; totalNum: number; rightNum: number };
  answerCardResult: AnswerCell[];
  collectionList?: { isCollection?: number | boolean }[] | null;
  scoreInfo?: { score: number };
}

export interface ExamPaper {
  /** JSON text; `ttcSwitch`: the questions come in batches. */
  strData?: string;
  subject: ExamQuestion[];
  /** `longTime`: the seconds that the student has spent before. */
  userOperation?: { examList?: EarlierAnswer[] | null; longTime?: number };
  subjectInfomation?: { examid?: string };
  testResult?: ExamResult;
}

export interface ExamInfo {
  /** 0 not begun, 1 running, 2 over. */
  status: number;
  /** 0 begun, 1 handed in, 2 never begun. */
  userStatus: number;
  examId: string;
  /** Seconds. */
  startTime: number;
  exerciseNum: number;
}

/** What the exam shows, by `status`: the page before it (-1, 0), the paper (1) or the result (2). */
export type ExamProps =
  | { status: -1 | 0; data: Pick<ExamInfo, 'startTime' | 'exerciseNum'> }
  | { status: 1; data: ExamPaper }
  | { status: 2; data: ExamResult };

export function paperOf(answer: unknown): ExamPaper {
  const paper = answer as ExamPaper | undefined;
  if (!Array.isArray(paper?.subject)) throw new Error('not a paper');
  return paper;
}

export function resultOf(answer: unknown): ExamResult {
  const result = answer as ExamResult | undefined;
  if (!result?.basicInfo || !Array.isArray(result.answerCardResult)) throw new Error('not a result');
  return result;
}
