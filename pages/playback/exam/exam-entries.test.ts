import { expect, it } from 'vitest';
import { blocksOf, createExamEntries, toServiceAnswers } from './exam-entries';
import type { ExamPaper, ExamQuestion } from './paper';

const createQuestion = (tid: string, fields: Partial<ExamQuestion> = {}): ExamQuestion => ({
  ...{ tid, title: tid, topicType: 1, subjectTypeName: 'x', question: null },
  ...fields,
});
const subQuestions = [1, 2, 3].map(number => createQuestion('a', { littleTid: `a_${number}` }));
const PAPER: ExamPaper = {
  subject: [
    createQuestion('a', { topicType: 14, hasquestionList: 1, subquestionlist: subQuestions }),
    createQuestion('b', { pointList: [{ title: 'p' }, { title: 'q' }] }),
    createQuestion('c'),
  ],
  userOperation: { examList: [{ userAnswer: 'CA', isSign: 1 }, {}, {}, { userAnswer: 'B' }] },
  testResult: {
    basicInfo: { rank: 'A', totalNum: 5, rightNum: 1 },
    answerCardResult: [{ tid: 'a', userAnswer: 'D', correct: 1 }],
    collectionList: [{}, { isCollection: true }],
  },
};

it('gives numbers to questions only, and finds their answers by position', () => {
  const entries = createExamEntries(PAPER.subject, PAPER.userOperation?.examList);
  expect(entries.map(({ number, title }) => [number, title])).toEqual([
    [0, 'a'],
    ...[1, 2, 3].map(number => [number, `第${number}个空`]),
    [4, 'b'],
    [5, 'c'],
  ]);
  expect(entries[4]!.point).toBe('pq');
  expect(blocksOf(entries).map(block => block.length)).toEqual([4, 1, 1]);
  expect(
    toServiceAnswers(entries).map(({ littleTid, userAnswer, isSign }) => [littleTid, userAnswer, isSign]),
  ).toEqual([
    ['a_1', 'AC', 1],
    ['a_2', '', 0],
    ['a_3', '', 0],
    ['', 'B', 0],
    ['', '', 0],
  ]);
});

it('shows after the exam which answers were right and which questions are in the mistake book', () => {
  const { answerCardResult, collectionList } = PAPER.testResult!;
  const [, first, second] = createExamEntries(PAPER.subject, answerCardResult, collectionList);
  expect(first).toMatchObject({ selectedOption: ['D'], isCorrect: true, isCollect: false });
  expect(second).toMatchObject({ selectedOption: [], isCorrect: false, isCollect: true });
});
