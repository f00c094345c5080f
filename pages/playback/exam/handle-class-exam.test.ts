import { beforeEach, expect, it, vi } from 'vitest';
import { stubPage } from '../../../test/support/page-globals';
import type { CallbackRequest } from '../class-page';
import { GLOBAL_BUS } from '../page-bus';
import { fetchClassExamData, handleClassExamInfo, setApiMethod } from './handle-class-exam';
import { forgetAnswers, keepAnswers } from './kept-answers';
import type { ExamPaper } from './paper';

vi.mock('./exam-button', () => ({ showExamButton: () => shownParts.push('button') }));

const shownParts: (string | number)[] = [];
GLOBAL_BUS.on('classExamShow', ({ status }) => shownParts.push(status));
stubPage();
beforeEach(() => {
  shownParts.length = 0;
});

const QUESTION_IDS = Array.from({ length: 11 }, (_, index) => `t${index}`);
const createPaper = (ids: string[], ttcSwitch: 0 | 1) => ({
  strData: JSON.stringify({ ttcSwitch }),
  subject: ids.map(tid => ({ tid })),
  userOperation: { examList: ids.map(userAnswer => ({ userAnswer })), longTime: 7 },
});
const testResult = { basicInfo: { rank: 'A' }, answerCardResult: [] };

/** A service that answers batches in the wrong order. */
function stubService(ttcSwitch: 0 | 1, failingUrl?: string) {
  const requests: CallbackRequest[] = [];
  const api = (request: CallbackRequest) => {
    requests.push(request);
    const { tidList } = request.data as { tidList?: string[] };
    const data = { ...createPaper(tidList ?? QUESTION_IDS, ttcSwitch), testResult };
    const answer = request.url === failingUrl ? { errNo: 7 } : { errNo: 0, data };
    setTimeout(() => request.success(answer), tidList?.length);
  };
  setApiMethod(api as never, 5);
  return requests;
}
const fetchPaper = () => new Promise<ExamPaper>(fetchClassExamData);

it('joins a paper that comes in batches', async () => {
  const requests = stubService(1);
  const { subject, userOperation } = await fetchPaper();
  expect(requests.slice(1).map(({ data }) => (data as { tidList: string[] }).tidList.length)).toEqual([
    5, 5, 1,
  ]);
  expect(subject.map(({ tid }) => tid)).toEqual(QUESTION_IDS);
  expect(userOperation?.examList?.map(({ userAnswer }) => userAnswer)).toEqual(QUESTION_IDS);
  expect(userOperation?.longTime).toBe(7);
});

it('requests no batches if the paper is complete, and fails if one of them fails', async () => {
  const requests = stubService(0);
  await fetchPaper();
  expect(requests).toHaveLength(1);
  stubService(1, 'getClassExamInfoV2');
  await expect(fetchPaper()).rejects.toThrow('refused');
});

it('restores answers that the service has not confirmed, even if it confirms earlier ones late', async () => {
  stubService(0);
  const openedPaper = await fetchPaper();
  const [earlier, later] = ['A', 'B'].map(userAnswer =>
    JSON.stringify({ longTime: 9, examlist: [{ userAnswer }] }),
  ) as [string, string];
  keepAnswers(openedPaper, earlier);
  keepAnswers(openedPaper, later);
  forgetAnswers(openedPaper, earlier);
  expect((await fetchPaper()).userOperation).toEqual({ longTime: 9, examList: [{ userAnswer: 'B' }] });
  forgetAnswers(openedPaper, later);
  expect((await fetchPaper()).userOperation).toEqual(openedPaper.userOperation);
});

it.each([
  [0, 0, []],
  [0, 1, [2]],
  [1, 2, ['button', 0]],
  [1, 0, ['button', 1]],
  [1, 1, ['button', 2]],
  [2, 0, ['button', 2]],
  [2, 2, ['button']],
])('exam status %i and student status %i show %j', async (status, userStatus, expected) => {
  stubService(0);
  handleClassExamInfo({ status, userStatus, examId: 'x', startTime: 0, exerciseNum: 1 });
  await new Promise(resolve => setTimeout(resolve, 20));
  expect(shownParts).toEqual(expected);
});

it('returns to the state before the exam if the paper fails to load', async () => {
  stubService(0, 'getClassExamInfo');
  handleClassExamInfo({ status: 1, userStatus: 0, examId: 'x', startTime: 0, exerciseNum: 1 });
  await vi.waitFor(() => expect(shownParts).toEqual(['button', 0]));
});

it('shows nothing if the teacher collects the papers before this one has come', async () => {
  for (const failingUrl of [undefined, 'getClassExamInfo']) {
    stubService(0, failingUrl);
    handleClassExamInfo({ status: 1, userStatus: 0, examId: 'x', startTime: 0, exerciseNum: 1 });
    GLOBAL_BUS.emit('classExamSubmit');
    await new Promise(resolve => setTimeout(resolve, 20));
  }
  expect(shownParts).toEqual(['button', 'button']);
});
