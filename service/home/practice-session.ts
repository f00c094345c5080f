/** One practice from its card to the last question: fetches the packages, opens one question after the other. */
import { reactive, ref } from 'vue';
import type { ListedPackage } from '../../src/vocabulary';
import type { Practice, PracticeAnswer } from '../practice';
import { book } from './practice-client';
import { ask } from './service';

export interface PracticeQuestionPackages {
  tid: number;
  source: ListedPackage;
  bundle: ListedPackage;
}

export interface PracticePackages {
  programs: ListedPackage[];
  questions: PracticeQuestionPackages[];
  /** The numbers (`tid`) of the questions that the student has answered. */
  answered: number[];
}

interface Session {
  practice: Practice;
  /** Loads the list of practices again, which tells how many questions are answered. */
  loadList(): Promise<void>;
  stage: 'fetching' | 'playing' | 'failed';
  /** What the child reads while waiting. */
  word: string;
  /** Per cent of the packages. */
  progress: number;
  packages?: PracticePackages;
  isBusy: boolean;
}

/** The open practice. */
export const session = ref<Session>();
const isOpen = (mine: Session) => session.value === mine;

export async function start(practice: Practice, loadList: Session['loadList']): Promise<void> {
  const mine: Session = reactive({
    practice,
    loadList,
    stage: 'fetching',
    word: '',
    progress: 0,
    isBusy: false,
  });
  session.value = mine;
  await prepare(mine);
}

/** Back to the home page, at any moment. What has been answered stays answered. */
export async function leave(): Promise<void> {
  session.value = undefined;
  await book.close();
}

/** Fetches whatever is missing, then goes on where the child was. */
export function prepare(mine: Session): Promise<void> {
  return alone(mine, async () => {
    Object.assign(mine, { stage: 'fetching', word: '正在准备练习…', progress: 0 });
    mine.packages ??= await ask<PracticePackages>(`practice/${mine.practice.id}`);
    const { questions } = mine.packages;
    const parts = [
      () => book.fetchPrograms(mine.packages!),
      ...questions.map(one => () => book.fetchQuestion(one)),
    ];
    for (const [at, fetch] of parts.entries()) {
      if (!isOpen(mine)) return;
      // The client has tried several times by itself.
      if (!(await fetch())) throw new Error('练习没有下载完，请检查网络和存储空间后再试');
      mine.progress = Math.round((100 * (at + 1)) / parts.length);
    }
    if (isOpen(mine) && !(await openNext(mine))) {
      throw new Error(book.isOutdated ? '练习有新版本啦，请把软件关掉再打开' : '练习没有打开，再试一次吧');
    }
    mine.stage = 'playing';
  });
}

/** Does nothing if other work of this practice is still running. A failure is shown to the child. */
async function alone(mine: Session, work: () => Promise<void>): Promise<void> {
  if (mine.isBusy) return;
  mine.isBusy = true;
  try {
    await work();
  } catch (error) {
    Object.assign(mine, { stage: 'failed', word: (error as Error).message });
  }
  mine.isBusy = false;
}

const unanswered = ({ packages }: Session): PracticeQuestionPackages[] =>
  packages!.questions.filter(({ tid }) => !packages!.answered.includes(tid));

function openNext(mine: Session): Promise<boolean> {
  const { questions } = mine.packages!;
  const next = unanswered(mine)[0] ?? questions[0]!;
  const at = questions.indexOf(next) + 1;
  return book.open({ tid: next.tid, title: mine.practice.title, at, total: questions.length });
}

/** Returns whether that was the last question; otherwise the next one opens. */
function takeAnswer(mine: Session, { tid, value }: { tid: number; value: number }): { isLast: boolean } {
  const answer: PracticeAnswer = { practice: mine.practice.id, tid, value };
  void ask('practice/answer', answer).catch(console.error).then(mine.loadList);
  mine.packages!.answered.push(tid);
  const isLast = unanswered(mine).length === 0;
  if (!isLast) void goOn(mine);
  return { isLast };
}

async function goOn(mine: Session): Promise<void> {
  let isThere = true;
  await alone(mine, async () => {
    isThere = await openNext(mine);
  });
  if (!isThere && isOpen(mine)) await prepare(mine);
}

book.serveGame({
  practiceAnswer(answer: { tid: number; value: number }, done) {
    if (session.value?.packages) done(takeAnswer(session.value, answer));
  },
  practiceLeave(_, done) {
    done({});
    void leave();
  },
});

book.onLost(() => {
  const mine = session.value;
  if (mine?.stage !== 'playing') return;
  void (unanswered(mine).length > 0 ? prepare(mine) : leave());
});
