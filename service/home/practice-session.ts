/** One practice from its card to the last question: fetches the packages, opens one question after the other. */
import { reactive, ref } from 'vue';
import type { ListedPackage } from '../../src/vocabulary';
import type { Practice, PracticeAnswer } from '../practice';
import { exerciseBook } from './practice-client';
import { request } from './service';

export interface PracticeQuestionPackages {
  tid: number;
  source: ListedPackage;
  bundle: ListedPackage;
}

export interface PracticePackages {
  programs: ListedPackage[];
  questions: PracticeQuestionPackages[];
  /** The numbers (`tid`) of the questions that the student has answered. */
  answeredTids: number[];
}

interface Session {
  practice: Practice;
  /** Loads the list of practices again, which tells how many questions are answered. */
  loadList(): Promise<void>;
  stage: 'fetching' | 'playing' | 'failed';
  /** What the child reads while waiting. */
  message: string;
  /** Per cent of the packages. */
  progress: number;
  packages?: PracticePackages;
  isBusy: boolean;
}

/** The open practice. */
export const currentSession = ref<Session>();
const isOpen = (session: Session) => currentSession.value === session;

export async function startPractice(practice: Practice, loadList: Session['loadList']): Promise<void> {
  const session: Session = reactive({
    practice,
    loadList,
    stage: 'fetching',
    message: '',
    progress: 0,
    isBusy: false,
  });
  currentSession.value = session;
  await preparePractice(session);
}

/** Back to the home page, at any moment. What has been answered stays answered. */
export async function leavePractice(): Promise<void> {
  currentSession.value = undefined;
  await exerciseBook.close();
}

/** Fetches whatever is missing, then goes on where the child was. */
export function preparePractice(session: Session): Promise<void> {
  return runExclusively(session, async () => {
    Object.assign(session, { stage: 'fetching', message: '正在准备练习…', progress: 0 });
    session.packages ??= await request<PracticePackages>(`practice/${session.practice.id}`);
    const { questions } = session.packages;
    const downloads = [
      () => exerciseBook.fetchPrograms(session.packages!),
      ...questions.map(question => () => exerciseBook.fetchQuestion(question)),
    ];
    for (const [index, download] of downloads.entries()) {
      if (!isOpen(session)) return;
      // The client has tried several times by itself.
      if (!(await download())) throw new Error('练习没有下载完，请检查网络和存储空间后再试');
      session.progress = Math.round((100 * (index + 1)) / downloads.length);
    }
    if (isOpen(session) && !(await openNext(session))) {
      throw new Error(
        exerciseBook.isOutdated ? '练习有新版本啦，请把软件关掉再打开' : '练习没有打开，再试一次吧',
      );
    }
    session.stage = 'playing';
  });
}

/** Does nothing if other work of this practice is still running. A failure is shown to the child. */
async function runExclusively(session: Session, work: () => Promise<void>): Promise<void> {
  if (session.isBusy) return;
  session.isBusy = true;
  try {
    await work();
  } catch (error) {
    Object.assign(session, { stage: 'failed', message: (error as Error).message });
  }
  session.isBusy = false;
}

const listUnansweredQuestions = ({ packages }: Session): PracticeQuestionPackages[] =>
  packages!.questions.filter(({ tid }) => !packages!.answeredTids.includes(tid));

function openNext(session: Session): Promise<boolean> {
  const { questions } = session.packages!;
  const nextQuestion = listUnansweredQuestions(session)[0] ?? questions[0]!;
  const questionNumber = questions.indexOf(nextQuestion) + 1;
  return exerciseBook.open({
    tid: nextQuestion.tid,
    title: session.practice.title,
    questionNumber,
    total: questions.length,
  });
}

/** Returns whether that was the last question; otherwise the next one opens. */
function takeAnswer(session: Session, { tid, value }: { tid: number; value: number }): { isLast: boolean } {
  const answer: PracticeAnswer = { practiceId: session.practice.id, tid, value };
  void request('practice/answer', answer).catch(console.error).then(session.loadList);
  session.packages!.answeredTids.push(tid);
  const isLast = listUnansweredQuestions(session).length === 0;
  if (!isLast) void continuePractice(session);
  return { isLast };
}

async function continuePractice(session: Session): Promise<void> {
  let hasOpened = true;
  await runExclusively(session, async () => {
    hasOpened = await openNext(session);
  });
  if (!hasOpened && isOpen(session)) await preparePractice(session);
}

exerciseBook.serveGame({
  practiceAnswer(answer: { tid: number; value: number }, reply) {
    if (currentSession.value?.packages) reply(takeAnswer(currentSession.value, answer));
  },
  practiceLeave(_, reply) {
    reply({});
    void leavePractice();
  },
});

exerciseBook.onGameLost(() => {
  const session = currentSession.value;
  if (session?.stage !== 'playing') return;
  void (listUnansweredQuestions(session).length > 0 ? preparePractice(session) : leavePractice());
});
