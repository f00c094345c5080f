/** The exam of an older class: its paper, what the student has answered, and how it went. */
import type { ExamQuestion } from '../../pages/playback/exam/paper';
import type { Peer, ServiceAnswer } from '../server';

const createOptions = (...texts: string[]) =>
  texts.map((content, index) => ({ select: String.fromCharCode(65 + index), content }));
const createChoiceQuestion = (
  tid: string,
  title: string,
  choose: string,
  ...texts: string[]
): ExamQuestion => ({
  tid,
  title,
  topicType: choose.length > 1 ? 2 : 1,
  subjectTypeName: choose.length > 1 ? '多选题' : '单选题',
  question: { questionoptions: createOptions(...texts), choose },
  analysis: `答案是 <b>${choose}</b>。`,
  pointList: [{ title: '种子' }, { title: '传播' }],
});
const createGapQuestion = (gapNumber: number, choose: string, ...texts: string[]): ExamQuestion => ({
  ...createChoiceQuestion('e6', '', choose, ...texts),
  littleTid: `e6_${gapNumber}`,
  topicType: 14,
});

export const EXAM_QUESTIONS: ExamQuestion[] = [
  createChoiceQuestion('e1', '蒲公英的种子靠____去旅行。', 'B', '水', '风', '动物'),
  createChoiceQuestion('e2', '苍耳的种子怎么去旅行？', 'A', '粘在动物身上', '漂在水面上', '自己弹出去'),
  createChoiceQuestion('e3', '哪一种果实会漂在海面上？', 'C', '豌豆', '樱桃', '椰子'),
  createChoiceQuestion('e4', '种子发芽需要什么？', 'A', '水', '月光'),
  createChoiceQuestion('e5', '哪些种子靠风去旅行？', 'AC', '蒲公英', '椰子', '枫树'),
  {
    tid: 'e6',
    title: `<p>${'春天，一颗小小的种子离开了家。它先跟着（1）____飞过小河，又被一只（2）____带进了森林，在那里住了下来。'.repeat(4)}</p>`,
    topicType: 14,
    subjectTypeName: '完形填空',
    question: null,
    hasquestionList: 1,
    subquestionlist: [createGapQuestion(1, 'A', '风', '石头'), createGapQuestion(2, 'B', '小鱼', '松鼠')],
  },
];
/** All questions that have an answer of their own, in the order of `examlist`. */
const FLAT_QUESTIONS = EXAM_QUESTIONS.flatMap(question => question.subquestionlist ?? [question]);

const NEW_EXAM = {
  /** 0 not begun, 1 running, 2 the teacher has collected the papers. */
  status: 1,
  isHandedIn: false,
  longTime: 0,
  examlist: [] as { userAnswer: string; isSign: number }[],
  notebookTids: [] as string[],
  fault: undefined as 'refusing' | 'nonsense' | undefined,
};
export const classExam = { ...NEW_EXAM };
export const beginExam = (): void => void Object.assign(classExam, NEW_EXAM, { notebookTids: [] });

const FAULTY_ANSWERS: Record<NonNullable<typeof classExam.fault>, ServiceAnswer> = {
  refusing: { body: { errNo: 7, errMsg: '没有权限', data: null } },
  nonsense: { body: { errNo: 0, data: { subject: 'x', testResult: 7 } } },
};

const idOf = ({ littleTid, tid }: ExamQuestion) => littleTid ?? tid;

function gradeExam() {
  const cells = FLAT_QUESTIONS.map((question, index) => {
    const userAnswer = classExam.examlist[index]?.userAnswer ?? '';
    const { tid, littleTid = '' } = question;
    return { userAnswer, correct: Number(userAnswer === question.question?.choose), tid, littleTid };
  });
  const rightNum = cells.filter(({ correct }) => correct).length;
  const rank = rightNum === cells.length ? 'S' : rightNum > 3 ? 'A' : rightNum > 0 ? 'B' : 'C';
  return {
    basicInfo: { rank, totalNum: cells.length, rightNum },
    answerCardResult: cells,
    collectionList: FLAT_QUESTIONS.map(question => ({
      isCollection: Number(classExam.notebookTids.includes(idOf(question))),
    })),
    scoreInfo: { score: rightNum },
  };
}

const saveProgress = (text: string) => Object.assign(classExam, JSON.parse(text));
const createPaper = (subject: ExamQuestion[], ttcSwitch: 0 | 1) => ({
  strData: JSON.stringify({ ttcSwitch }),
  subject,
  userOperation: { examList: [] as typeof classExam.examlist, longTime: classExam.longTime },
  subjectInfomation: { examid: 'exam-1' },
});

/** The answers to the class page's requests, by the requests' names. */
const ANSWERS: Record<string, (request: Record<string, string> & { tidList?: string[] }) => unknown> = {
  getClassExamInfo: () =>
    classExam.isHandedIn
      ? { ...createPaper(EXAM_QUESTIONS, 0), testResult: gradeExam() }
      : createPaper(EXAM_QUESTIONS, 1),
  getClassExamInfoV2({ tidList = [] }) {
    const subject = EXAM_QUESTIONS.filter(({ tid }) => tidList.includes(tid));
    const firstIndex = FLAT_QUESTIONS.findIndex(({ tid }) => tid === tidList[0]);
    const questionCount = subject.flatMap(question => question.subquestionlist ?? [question]).length;
    const partialPaper = createPaper(subject, 1);
    partialPaper.userOperation.examList = classExam.examlist.slice(firstIndex, firstIndex + questionCount);
    return partialPaper;
  },
  getClassExamResult: () => ({ testResult: gradeExam() }),
  syncClassExam: ({ synData }) => saveProgress(synData!),
  submitTestPaper({ answerInfo }) {
    saveProgress(answerInfo!);
    classExam.isHandedIn = true;
    return gradeExam();
  },
  exerciseNoteAdd: ({ tId }) => classExam.notebookTids.push(tId!),
  exerciseNoteDelete({ tIds }) {
    const removedIds: string[] = JSON.parse(tIds!);
    classExam.notebookTids = classExam.notebookTids.filter(tid => !removedIds.includes(tid));
  },
};

const SECONDS_SINCE_START = 65;

export const peer: Peer = {
  name: 'class-exam',
  routes: [
    {
      method: 'GET',
      path: '/student/api/class-exam',
      answer: () => ({
        body: {
          errNo: 0,
          data: {
            status: classExam.status,
            userStatus: classExam.isHandedIn ? 1 : classExam.examlist.length > 0 ? 0 : 2,
            examId: 'exam-1',
            startTime: Math.floor(Date.now() / 1000) - SECONDS_SINCE_START,
            exerciseNum: FLAT_QUESTIONS.length,
          },
        },
      }),
    },
    {
      method: 'POST',
      path: /^\/student\/api\/class-exam\/(\w+)$/,
      answer(request, match) {
        if (classExam.fault) return FAULTY_ANSWERS[classExam.fault];
        return { body: { errNo: 0, data: ANSWERS[match![1]!]?.(request.json()) ?? null } };
      },
    },
  ],
  control(change) {
    Object.assign(classExam, change);
  },
};
