/** Answers that the service hasn't taken stay in the page's storage, and are shown when the paper is opened again. */
import { parseJson } from '../../../src/vocabulary/parse-json';
import { classPage } from '../class-page';
import type { EarlierAnswer, ExamPaper } from './paper';

const storageKeyOf = (paper: ExamPaper) =>
  `exam_answers_${classPage.myUid}_${paper.subjectInfomation?.examid}`;

/** `answersText` is what the service gets. A full storage only leaves a warning, so that the answers are still sent. */
export function keepAnswers(paper: ExamPaper, answersText: string): void {
  try {
    localStorage.setItem(storageKeyOf(paper), answersText);
  } catch (error) {
    console.warn('[exam]', 'not kept on this computer', error);
  }
}
/** Later answers stay: the service may take the earlier ones late. */
export function forgetAnswers(paper: ExamPaper, takenAnswersText: string): void {
  if (localStorage.getItem(storageKeyOf(paper)) === takenAnswersText)
    localStorage.removeItem(storageKeyOf(paper));
}

export function restoreAnswers(paper: ExamPaper): ExamPaper {
  const keptAnswers = parseJson<{ longTime: number; examlist: EarlierAnswer[] } | null>(
    localStorage.getItem(storageKeyOf(paper)),
    null,
  );
  return keptAnswers
    ? { ...paper, userOperation: { longTime: keptAnswers.longTime, examList: keptAnswers.examlist } }
    : paper;
}
