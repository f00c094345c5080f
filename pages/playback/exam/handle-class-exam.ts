/** Shows the page that fits the state of the exam: its start, the paper or the result. */
import { type ClassApi, classPage, requestData } from '../class-page';
import { GLOBAL_BUS } from '../page-bus';
import { showExamButton } from './exam-button';
import { restoreAnswers } from './kept-answers';
import { type ExamInfo, type ExamPaper, paperOf, resultOf } from './paper';

/** Questions per request. */
const GET_EXAM_NUMBER = 5;

let api: ClassApi | undefined;
let lessonId: number | string | undefined;

/** Sets what the functions below send requests with. Class pages of the service call them without these arguments. */
export function setApiMethod(classApi: ClassApi, currentLessonId: number | string): void {
  api = classApi;
  lessonId = currentLessonId;
}

/** Undefined until the page has called `setApiMethod`; nothing is requested then. */
function getApi(): ClassApi | undefined {
  if (!api) console.log('api is not defined');
  return api;
}

/** Calls neither function if the teacher collects the papers meanwhile: nobody would collect this one. */
export function fetchClassExamData(
  onSuccess: (paper: ExamPaper) => void,
  onFailure: (failure: unknown) => void,
): void {
  const classApi = getApi();
  if (!classApi) return;
  let isCollected = false;
  const stopListening = GLOBAL_BUS.on('classExamSubmit', () => {
    isCollected = true;
  });
  fetchPaper(classApi)
    .then(restoreAnswers)
    .finally(stopListening)
    .then(
      paper => isCollected || onSuccess(paper),
      failure => isCollected || onFailure(failure),
    );
}

async function fetchPaper(classApi: ClassApi): Promise<ExamPaper> {
  const request = { url: 'getClassExamInfo', data: { lessonId, type: 1, source: 'win' } };
  const paper = paperOf(await requestData(classApi, request));
  if (!JSON.parse(paper.strData || '{}').ttcSwitch) return paper;
  const questionIds = paper.subject.map(({ tid }) => tid);
  const batchRequests = Array.from(
    { length: Math.ceil(questionIds.length / GET_EXAM_NUMBER) },
    async (_, index) => {
      const tidList = questionIds.slice(index * GET_EXAM_NUMBER, (index + 1) * GET_EXAM_NUMBER);
      return paperOf(
        await requestData(classApi, { url: 'getClassExamInfoV2', type: 'post', data: { tidList } }),
      );
    },
  );
  return mergeExamList(await Promise.all(batchRequests));
}

function mergeExamList(batches: ExamPaper[]): ExamPaper {
  const [firstBatch] = batches;
  if (!firstBatch) throw new Error('a paper without questions');
  const examList = batches.flatMap(({ userOperation }) => userOperation?.examList ?? []);
  return {
    ...firstBatch,
    subject: batches.flatMap(({ subject }) => subject),
    userOperation: { ...firstBatch.userOperation, examList },
  };
}

export function handleClassExamInfo(info: ExamInfo): void {
  const { status, userStatus, examId } = info;
  classPage.examId = examId;
  if (status !== 0) showExamButton();
  const showStart = () => GLOBAL_BUS.emit('classExamShow', { status: 0, data: info });
  if (status === 1 && userStatus === 2) showStart();
  // If the paper doesn't come, the student is back before the exam, and can ask for it again.
  if (status === 1 && userStatus === 0) {
    fetchClassExamData(data => GLOBAL_BUS.emit('classExamShow', { status: 1, data }), showStart);
  }
  if (userStatus === 1 || (status === 2 && userStatus !== 2)) void showResult(examId);
}

async function showResult(examId: string): Promise<void> {
  const classApi = getApi();
  if (!classApi) return;
  try {
    const answer = await requestData(classApi, { url: 'getClassExamResult', data: { examId, examType: 1 } });
    const data = resultOf((answer as { testResult?: unknown }).testResult);
    GLOBAL_BUS.emit('classExamShow', { status: 2, data });
  } catch (error) {
    console.warn('[exam]', 'no result', error);
  }
}
