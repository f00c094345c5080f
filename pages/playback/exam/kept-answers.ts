/** Answers that the service hasn't taken stay in the page's storage, and are shown when the paper is opened again. */
import { parseJson } from '../../../src/vocabulary/parse-json';
import { classPage } from '../class-page';
import type { EarlierAnswer, ExamPaper } from './paper';

const keyOf = (paper: ExamPaper) => `exam_answers_${classPage.myUid}_${paper.subjectInfomation?.examid}`;

/** `answers` is the text that the service gets. A storage that is full must not keep them from the service. */
export function keepAnswers(paper: ExamPaper, answers: string): void {
  try {
    localStorage.setItem(keyOf(paper), answers);
  } catch (error) {
    console.warn('[exam]', 'not kept on this computer', error);
  }
}
/** Later answers stay: the service may take the earlier ones late. */
export function forgetAnswers(paper: ExamPaper, takenAnswers: string): void {
  if (localStorage.getItem(keyOf(paper)) === takenAnswers) localStorage.removeItem(keyOf(paper));
}

export function withKeptAnswers(paper: ExamPaper): ExamPaper {
  const keptAnswers = parseJson<{ longTime: number; examlist: EarlierAnswer[] } | null>(
    localStorage.getItem(keyOf(paper)),
    null,
  );
  return keptAnswers
    ? { ...paper, userOperation: { longTime: keptAnswers.longTime, examList: keptAnswers.examlist } }
    : paper;
}
