/** What a child sees of a lesson whose pages hang, die and come late while the teacher goes on. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type FakePage, resetFakeShell } from '../../../test/support/fake-shell';
import {
  CLOSE,
  createLessonSignal,
  createQuestionSignal,
  NORMAL,
  PlayedClass,
  RESET,
  START,
  sendAsTeacher,
  UPDATE,
} from '../../../test/support/played-class';
import { SignalManagerLog } from '../../base/log/logger';
import { type ClassSignal, CloseType, ContainerSignalType, type Hooks } from '../../vocabulary';

vi.mock('../../monitoring/senders/apm');
vi.mock('../../monitoring/reports/reports', () => ({
  signInstance: { signLogUpload: async () => {} },
  countDispatchLog: () => ({ start() {}, afterDispatch() {}, stop() {} }),
}));
// Disk access takes real time, which doesn't follow the fake timers.
vi.mock('node:fs/promises', async original => ({ ...(await original<object>()), access: async () => {} }));

interface Screen {
  pageNumber?: number;
  questionId?: number;
  /** The question whose solution can be seen. */
  solutionId?: number;
}

const COURSE_NAME = 'courseContainer';
const QUESTION_NAME = 'CODE_114';
const NEVER_MS = 1e9;
const passTime = (ms: number) => vi.advanceTimersByTimeAsync(ms);

class Lesson {
  readonly playedClass = new PlayedClass();
  /** What the child should see after all that was done. */
  expectedScreen: Screen = {};
  /** Milliseconds that a question's page needs for each step. */
  stepMs = 50;
  private readonly screens = new Map<FakePage, Screen>();
  /** The pages that the room has given a size. */
  private readonly placedPages = new Set<FakePage | undefined>();
  /** How each page answers scripts while it doesn't hang. */
  private readonly answers = new Map<FakePage, FakePage['answer']>();
  private readonly packageCallbacks = new Map<number, (hasCome: boolean) => void>();
  private batch: ClassSignal[] | undefined;
  private lastId = 0;

  async begin(): Promise<void> {
    const { host, handleTid: gate, afterSignal } = this.playedClass;
    host.onHook = (page, hook) => this.runHook(page, hook);
    afterSignal.mockImplementation((name, type) => {
      if (type === ContainerSignalType.Bootstrap || type === ContainerSignalType.Update)
        this.placedPages.add(this.viewOf(name));
    });
    gate.mockImplementation(async ({ signal: { data }, actionType }) => {
      const tid = Number(data?.tid);
      const isWaiting = tid && actionType !== ContainerSignalType.Normal;
      return isWaiting ? new Promise<boolean>(resolve => this.packageCallbacks.set(tid, resolve)) : true;
    });
    const whenReady = this.playedClass.begin();
    await vi.waitFor(() => expect(host.pages).toHaveLength(1));
    await passTime(200);
    await whenReady;
    this.turnTo(1);
    await passTime(200);
  }

  private runHook(page: FakePage, hook: Hooks): void {
    if (hook === 'LOAD') this.followSignals(page);
    const [, text = '{}'] = /triggerHook\('\w+', (.*)\);$/s.exec(page.scripts.at(-1) ?? '') ?? [];
    const { pageNumber, questionId } = JSON.parse(text).data ?? {};
    const finishStep = () => {
      if (hook !== 'DESTROY') this.screens.set(page, { pageNumber, questionId });
      this.report(page, hook);
    };
    const stepMs = page.url.includes(COURSE_NAME) ? 50 : this.stepMs;
    if (stepMs < NEVER_MS) setTimeout(finishStep, stepMs);
  }

  private report(page: FakePage, hookName: Hooks): void {
    if (!page.isDestroyed) this.playedClass.manager._callHookFinished(page, { hookName });
  }

  /** Makes the page show what the signals say that it receives. */
  private followSignals(page: FakePage): void {
    const answer = page.answer;
    this.answers.set(page, script => {
      const [, signalsJson] = /^void receiveSignal\((.*)\)$/s.exec(script) ?? [];
      if (signalsJson) Object.assign(this.screens.get(page)!, JSON.parse(signalsJson).at(-1).data);
      return answer(script);
    });
    page.answer = this.answers.get(page)!;
  }

  get visibleScreen(): Screen {
    const [course, question] = [COURSE_NAME, QUESTION_NAME]
      .map(name => this.viewOf(name))
      .map(page => (this.placedPages.has(page) ? this.screens.get(page!) : undefined));
    return {
      pageNumber: course?.pageNumber,
      questionId: question?.questionId,
      solutionId: question?.solutionId,
    };
  }

  private viewOf(name: string): FakePage | undefined {
    return this.playedClass.host.views.get(name);
  }

  /** Expects the child to see the wanted screen within `limitMs`, and no other one later. */
  async expectRightScreen(limitMs: number): Promise<void> {
    for (let waitedMs = 0; waitedMs < limitMs && !this.isScreenRight; waitedMs += 50) await passTime(50);
    expect(this.visibleScreen).toEqual(this.expectedScreen);
    await passTime(70_000);
    expect(this.visibleScreen).toEqual(this.expectedScreen);
  }

  private get isScreenRight(): boolean {
    return JSON.stringify(this.visibleScreen) === JSON.stringify(this.expectedScreen);
  }

  private show(questionId?: number, solutionId?: number): void {
    this.expectedScreen = { pageNumber: this.expectedScreen.pageNumber, questionId, solutionId };
  }

  // --- the teacher

  private send(signal: ClassSignal): void {
    if (this.batch) this.batch.push(signal);
    else sendAsTeacher(signal);
  }
  /** Sends the signals of several actions in one batch, as when the connection is back after a break. */
  sendTogether(act: () => void): void {
    const batch: ClassSignal[] = [];
    this.batch = batch;
    act();
    this.batch = undefined;
    sendAsTeacher(...batch);
  }
  turnTo(pageNumber: number, tid?: number): void {
    this.expectedScreen.pageNumber = pageNumber;
    this.send(createLessonSignal(UPDATE, { pageNumber, tid }));
  }
  /** Shows the next step of the same page: 7.1 belongs to page 7. */
  showNextStep(pageNumber: number): void {
    this.expectedScreen.pageNumber = pageNumber;
    this.send(createLessonSignal(NORMAL, { pageNumber }));
  }
  resetPages(): void {
    this.expectedScreen.pageNumber = undefined;
    this.send(createLessonSignal(RESET));
  }
  ask(tid?: number): void {
    this.show(++this.lastId);
    this.send(createQuestionSignal(START, { questionId: this.lastId, tid }));
  }
  change(tid?: number): void {
    this.show(++this.lastId);
    this.send(createQuestionSignal(UPDATE, { questionId: this.lastId, tid }));
  }
  showSolution(tid?: number): void {
    if (this.expectedScreen.questionId) this.show(this.expectedScreen.questionId, this.lastId);
    this.send(createQuestionSignal(NORMAL, { solutionId: this.lastId, tid }));
  }
  close(): void {
    this.show();
    this.send(createQuestionSignal(CLOSE));
  }

  // --- everybody else

  closeByRoom(type: CloseType = CloseType.DESTROY): void {
    this.show();
    void this.playedClass.close(QUESTION_NAME, type);
  }
  /** The child reports that a question is stuck, so its view is removed. */
  forceEnd(name = QUESTION_NAME): void {
    if (name === QUESTION_NAME && this.viewOf(name)) this.show();
    void this.playedClass.host.destroyBrowserView(name);
  }
  finishPackage(tid: number, hasCome = true): void {
    this.packageCallbacks.get(tid)?.(hasCome);
  }
  bringPackages(): void {
    for (const tid of this.packageCallbacks.keys()) this.finishPackage(tid);
  }
  crash(): void {
    this.viewOf(QUESTION_NAME)?.emit('process-gone', { reason: 'crashed', exitCode: 1 });
  }
  hang(name = QUESTION_NAME): void {
    const page = this.viewOf(name);
    if (!page) return;
    const silence = () => new Promise(() => {});
    page.answer = silence;
    this.screens.set(page, {});
    setTimeout(() => page.answer === silence && page.emit('unresponsive'), 10_000);
  }
  reload(name = QUESTION_NAME): void {
    const page = this.viewOf(name);
    if (!page) return;
    this.screens.set(page, {});
    page.answer = this.answers.get(page)!;
    this.report(page, 'LOAD');
  }
}

let lesson: Lesson;
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  resetFakeShell();
  lesson = new Lesson();
  await lesson.begin();
});
afterEach(() => {
  lesson.playedClass.end();
  vi.useRealTimers();
});

/** The question is reset, and changed again, while its last change takes `stepMs`. */
const resetAndChangeDuring = (stepMs: number) => async (lesson: Lesson) => {
  lesson.ask();
  await passTime(1000);
  lesson.stepMs = stepMs;
  lesson.change();
  await passTime(100);
  lesson.stepMs = 50;
  lesson.closeByRoom(CloseType.RESET);
  lesson.change();
  return 5500;
};

/** Each causes a problem, and resolves to the milliseconds after which the child must see the right screen again. */
const troubles: [what: string, happens: (lesson: Lesson) => Promise<number>][] = [
  [
    'the room closes a question whose page does not get ready',
    async lesson => {
      lesson.stepMs = NEVER_MS;
      lesson.ask();
      await passTime(4000);
      lesson.stepMs = 50;
      lesson.closeByRoom(CloseType.DESTROY);
      return 0;
    },
  ],
  [
    'the room resets a question whose page does not get ready',
    async lesson => {
      lesson.stepMs = NEVER_MS;
      lesson.ask();
      await passTime(4000);
      lesson.stepMs = 50;
      lesson.closeByRoom(CloseType.RESET);
      return 0;
    },
  ],
  [
    'a question is reset and changed, once before it has come, and once when its page has died',
    async lesson => {
      lesson.ask(5);
      await passTime(1000);
      lesson.closeByRoom(CloseType.RESET);
      lesson.change();
      await passTime(1000);
      lesson.closeByRoom(CloseType.RESET);
      await passTime(1000);
      lesson.crash();
      lesson.change();
      await passTime(1000);
      lesson.crash();
      return 500;
    },
  ],
  [
    'a question has been reset, and its page dies while the package of the next one is on its way',
    async lesson => {
      lesson.ask();
      await passTime(1000);
      lesson.closeByRoom(CloseType.RESET);
      await passTime(1000);
      lesson.change(5);
      await passTime(1000);
      lesson.crash();
      await passTime(1000);
      lesson.finishPackage(5);
      return 500;
    },
  ],
  [
    'the room closes a question whose package is on its way',
    async lesson => {
      lesson.ask(5);
      await passTime(1000);
      lesson.closeByRoom(CloseType.DESTROY);
      await passTime(100);
      lesson.finishPackage(5);
      return 0;
    },
  ],
  [
    'the room closes a question that waits behind a slow page',
    async lesson => {
      lesson.sendTogether(() => {
        lesson.turnTo(7, 7);
        lesson.ask();
      });
      await passTime(1000);
      lesson.closeByRoom(CloseType.DESTROY);
      await passTime(100);
      lesson.finishPackage(7);
      return 500;
    },
  ],
  [
    "a page takes the lesson's pages away",
    async lesson => {
      lesson.forceEnd(COURSE_NAME);
      await passTime(1000);
      lesson.turnTo(2);
      return 500;
    },
  ],
  [
    "a page takes the lesson's pages away while the package of the next one is on its way",
    async lesson => {
      lesson.turnTo(7, 7);
      await passTime(1000);
      lesson.forceEnd(COURSE_NAME);
      await passTime(1000);
      lesson.finishPackage(7);
      return 500;
    },
  ],
  [
    'the solution comes after the room has closed its question',
    async lesson => {
      lesson.ask();
      await passTime(1000);
      lesson.closeByRoom(CloseType.DESTROY);
      await passTime(1000);
      lesson.showSolution();
      lesson.close();
      lesson.ask();
      return 500;
    },
  ],
  [
    'the solution comes for a question whose package has not come',
    async lesson => {
      lesson.ask(6);
      lesson.finishPackage(6, false);
      await passTime(100);
      lesson.showSolution();
      await passTime(100);
      lesson.ask();
      return 500;
    },
  ],
  [
    'the solution names a package that has not come',
    async lesson => {
      lesson.ask(6);
      await passTime(100);
      lesson.finishPackage(6, false);
      await passTime(100);
      lesson.showSolution(6);
      lesson.expectedScreen = { pageNumber: lesson.expectedScreen.pageNumber };
      return 0;
    },
  ],
  [
    'the package of a question fails, and comes when the teacher changes it',
    async lesson => {
      lesson.ask(6);
      await passTime(100);
      lesson.finishPackage(6, false);
      lesson.change(6);
      await passTime(100);
      lesson.finishPackage(6);
      return 500;
    },
  ],
  [
    "the lesson's page hangs, and the teacher goes on",
    async lesson => {
      lesson.hang(COURSE_NAME);
      lesson.turnTo(3);
      await passTime(1000);
      sendAsTeacher(createLessonSignal(NORMAL, {}));
      return 15_500;
    },
  ],
  [
    'a question is changed, and solved, while its page starts slowly',
    async lesson => {
      lesson.stepMs = 6000;
      lesson.ask();
      await passTime(1000);
      lesson.change();
      await passTime(1000);
      lesson.showSolution();
      return 18_000;
    },
  ],
  [
    'the page of a question needs its third try',
    async lesson => {
      lesson.stepMs = NEVER_MS;
      lesson.ask();
      lesson.showSolution();
      await passTime(20_000);
      lesson.stepMs = 50;
      return 26_000;
    },
  ],
  [
    'the child ends a question that hangs',
    async lesson => {
      lesson.ask();
      await passTime(1000);
      lesson.hang();
      await passTime(1000);
      lesson.forceEnd();
      lesson.close();
      lesson.ask();
      return 500;
    },
  ],
  [
    'a question hangs, and nobody asks it anything',
    async lesson => {
      lesson.ask();
      await passTime(1000);
      lesson.hang();
      return 26_000;
    },
  ],
  [
    'the child ends a question that still loads',
    async lesson => {
      lesson.stepMs = 5000;
      lesson.ask();
      await passTime(1000);
      lesson.forceEnd();
      return 0;
    },
  ],
  [
    'the page of a question dies while it changes',
    async lesson => {
      lesson.ask();
      await passTime(1000);
      lesson.stepMs = 500;
      lesson.change();
      await passTime(100);
      lesson.crash();
      return 2000;
    },
  ],
  [
    'the page of a question dies three times while it starts, and once more when the child reloads it',
    async lesson => {
      lesson.stepMs = 500;
      lesson.ask();
      for (let n = 0; n < 3; n++) {
        await passTime(200);
        lesson.crash();
      }
      await passTime(2000);
      lesson.reload();
      await passTime(200);
      lesson.crash();
      return 2000;
    },
  ],
  [
    'the page of a solved question dies',
    async lesson => {
      lesson.ask();
      await passTime(1000);
      lesson.change();
      await passTime(1000);
      lesson.showSolution();
      await passTime(1000);
      lesson.crash();
      return 500;
    },
  ],
  [
    'a question is closed while it changes slowly',
    async lesson => {
      lesson.ask();
      await passTime(1000);
      lesson.stepMs = 9000;
      lesson.change();
      await passTime(1000);
      lesson.stepMs = 50;
      lesson.close();
      return 100;
    },
  ],
  [
    'a question is reset while it changes slowly',
    async lesson => {
      lesson.ask();
      await passTime(1000);
      lesson.stepMs = 4000;
      lesson.change();
      await passTime(100);
      lesson.stepMs = 50;
      lesson.closeByRoom(CloseType.RESET);
      return 4500;
    },
  ],
  ['a question whose change does not end is reset and changed again', resetAndChangeDuring(NEVER_MS)],
  [
    'a question is reset and changed while its last change goes on for seven seconds',
    resetAndChangeDuring(7000),
  ],
  [
    'a question that the child has ended by force is reset and changed',
    async lesson => {
      lesson.ask();
      await passTime(1000);
      lesson.forceEnd();
      await passTime(1000);
      lesson.closeByRoom(CloseType.RESET);
      lesson.change();
      return 500;
    },
  ],
  [
    'the package of a page comes after that of the next one',
    async lesson => {
      lesson.turnTo(7, 7);
      lesson.turnTo(8, 8);
      await passTime(1000);
      lesson.finishPackage(8);
      await passTime(1000);
      lesson.finishPackage(7);
      return 0;
    },
  ],
  [
    'the teacher goes on with a page whose package has not come',
    async lesson => {
      lesson.turnTo(7, 7);
      await passTime(1000);
      lesson.showNextStep(7.1);
      await passTime(1000);
      lesson.finishPackage(7);
      return 500;
    },
  ],
  [
    'the teacher goes on with a page whose package has not come, while an earlier page is still being shown',
    async lesson => {
      lesson.turnTo(3);
      lesson.turnTo(4);
      lesson.turnTo(7, 7);
      lesson.showNextStep(7.1);
      await passTime(1000);
      lesson.finishPackage(7);
      return 500;
    },
  ],
  [
    'the package of a page comes when the teacher has turned to one that needs none',
    async lesson => {
      lesson.turnTo(7, 7);
      await passTime(1000);
      lesson.turnTo(8);
      await passTime(1000);
      lesson.finishPackage(7);
      return 500;
    },
  ],
  [
    'the package of a page comes when nothing is to be shown any more',
    async lesson => {
      lesson.turnTo(7, 7);
      lesson.resetPages();
      await passTime(1000);
      lesson.finishPackage(7);
      return 0;
    },
  ],
  [
    "the lesson's page is loaded anew",
    async lesson => {
      lesson.turnTo(4);
      await passTime(1000);
      lesson.reload(COURSE_NAME);
      return 500;
    },
  ],
  [
    'a question that hangs while it loads is closed, and the page is turned',
    async lesson => {
      lesson.stepMs = NEVER_MS;
      lesson.ask();
      await passTime(500);
      lesson.sendTogether(() => {
        lesson.close();
        lesson.turnTo(5);
      });
      return 500;
    },
  ],
  [
    'a question that hangs is closed, and the next one asked, all at once',
    async lesson => {
      lesson.ask();
      await passTime(1000);
      lesson.hang();
      lesson.sendTogether(() => {
        lesson.close();
        lesson.ask();
      });
      return 2500;
    },
  ],
  [
    'a question that does not come is asked, closed and followed by the next one, all at once',
    async lesson => {
      lesson.stepMs = NEVER_MS;
      lesson.sendTogether(() => {
        lesson.ask();
        lesson.close();
        lesson.ask();
        lesson.turnTo(6);
      });
      await passTime(3000);
      lesson.stepMs = 50;
      return 20_000;
    },
  ],
];

test.each(troubles)('the child sees the right screen when %s', async (_what, happens) => {
  await lesson.expectRightScreen(await happens(lesson));
});

/** Ends all problems, then asks a question and expects it to be the one that is open. */
async function expectGoodEnd(lesson: Lesson, what: string): Promise<void> {
  lesson.stepMs = 50;
  lesson.bringPackages();
  lesson.ask();
  lesson.turnTo(9);
  await lesson.expectRightScreen(32_000).catch(error => {
    throw new Error(`after ${what}`, { cause: error });
  });
}

test('the next question is shown correctly after any two of these problems at the same time', async () => {
  for (const [firstTrouble, happens] of troubles) {
    for (const [secondTrouble, alsoHappens] of troubles) {
      await Promise.all([happens(lesson), alsoHappens(lesson)]);
      await expectGoodEnd(lesson, `"${firstTrouble}" and "${secondTrouble}"`);
    }
  }
});

test('the last question is the one that is open after any sequence of actions and problems', async () => {
  const { RESET, DESTROY } = CloseType;
  const actions: [name: string, deed: () => void][] = [
    ['asks', () => lesson.ask()],
    ['asks with a package', () => lesson.ask(randomBelow(5) + 1)],
    ['a package comes', () => lesson.finishPackage(randomBelow(5) + 1)],
    ['a package fails', () => lesson.finishPackage(randomBelow(5) + 1, false)],
    ['changes the question', () => lesson.change()],
    ['solves it', () => lesson.showSolution()],
    ['closes it', () => lesson.close()],
    ['closes it and asks the next', () => lesson.sendTogether(() => [lesson.close(), lesson.ask()])],
    ['turns the page', () => lesson.turnTo(randomBelow(8))],
    ['the room closes the question', () => lesson.closeByRoom(randomBelow(2) ? RESET : DESTROY)],
    ['the child ends it', () => lesson.forceEnd()],
    ['its page dies', () => lesson.crash()],
    ['its page hangs', () => lesson.hang()],
    ['its page loads anew', () => lesson.reload()],
    ["the lesson's pages hang", () => lesson.hang(COURSE_NAME)],
    ["the lesson's pages load anew", () => lesson.reload(COURSE_NAME)],
    ["the lesson's pages are taken away", () => lesson.forceEnd(COURSE_NAME)],
  ];
  let seed = 20_261_226;
  const randomBelow = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  for (let round = 0; round < 150; round++) {
    const history: string[] = [];
    for (let step = 0; step < 20; step++) {
      const [name, action] = actions[randomBelow(actions.length)]!;
      const ms = [0, 0, 20, 200, 3000, 16_000][randomBelow(6)]!;
      lesson.stepMs = [10, 50, 50, 1000, 9000, NEVER_MS][randomBelow(6)]!;
      action();
      history.push(`${name}, ${ms}`);
      await passTime(ms);
    }
    await expectGoodEnd(lesson, history.join('; '));
  }
});

test.each([1, 2])(
  'a closed question finishes its DESTROY hook before the next one opens, with %i asked meanwhile',
  async questionCount => {
    lesson.ask();
    await passTime(1000);
    lesson.stepMs = 300;
    lesson.change();
    await passTime(100);
    lesson.stepMs = 500;
    lesson.close();
    for (let n = 0; n < questionCount; n++) lesson.ask();
    // By now the question's page has finished the change, but not its DESTROY hook.
    await passTime(400);
    expect(lesson.visibleScreen.questionId).toBe(2);
    await lesson.expectRightScreen(1800);
  },
);

test('a question whose page was only busy is not loaded anew, so the child loses no work', async () => {
  const questionPage = () => lesson.playedClass.host.views.get(QUESTION_NAME);
  lesson.ask();
  await passTime(1000);
  const firstPage = questionPage()!;
  firstPage.emit('unresponsive');
  await passTime(60_000);
  expect(questionPage()).toBe(firstPage);
});

test.each([
  ['is given up if that happens every two seconds', 2000, false],
  ['comes back if that happens once a minute', 60_000, true],
])('a question whose page crashes on each reload %s', async (_, pauseMs, staysOpen) => {
  lesson.ask();
  await passTime(1000);
  for (let n = 0; n < 10; n++) {
    lesson.reload();
    await passTime(10);
    lesson.crash();
    await passTime(pauseMs);
  }
  expect(lesson.playedClass.host.views.has(QUESTION_NAME)).toBe(staysOpen);
});

test.each<[what: string, line: string, happens: () => void]>([
  [
    'belongs to no container',
    'ZozodAdContainerBiz: no container has its number',
    () => sendAsTeacher({ sig_no: 99 }),
  ],
  [
    'does not get its package',
    'CODE_114: its package has not come',
    () => {
      lesson.ask(5);
      setTimeout(() => lesson.finishPackage(5, false), 1000);
    },
  ],
  [
    'is closed before its package comes',
    'CODE_114: it was closed',
    () => {
      lesson.ask(5);
      lesson.close();
      setTimeout(() => lesson.finishPackage(5), 1000);
    },
  ],
  [
    'cannot look for its package',
    'CODE_114: the disk is gone',
    () => {
      lesson.playedClass.handleTid.mockRejectedValueOnce(new Error('the disk is gone'));
      lesson.ask(5);
    },
  ],
  [
    'gets its solution while it closes',
    'CODE_114: it was closed',
    () => {
      lesson.ask();
      setTimeout(() => {
        lesson.close();
        lesson.showSolution();
      }, 1000);
    },
  ],
  [
    'has a page that never becomes ready',
    'CODE_114: 容器任务超时',
    () => {
      lesson.stepMs = NEVER_MS;
      lesson.ask();
    },
  ],
])('a question that %s leaves one line in the log, with the reason', async (_what, line, happens) => {
  const log = vi.spyOn(SignalManagerLog, 'info').mockClear();
  happens();
  await passTime(120_000);
  expect(log.mock.calls.flat()).toEqual([expect.stringContaining(`dropped by ${line}`)]);
});
