/**
 * A lesson: pages are turned, questions are asked and answered, and none of it is lost when a page, the browser or the
 * client crashes. Begins and ends on the home page.
 */
import { strict as assert } from 'node:assert';
import { setTimeout as delay } from 'node:timers/promises';
import { waitFor } from '../../driver/client';
import { type CoursewareName, sourceTypes } from '../../service/courseware/catalogue';
import {
  basketQuestion,
  createChangeSignal,
  createCloseSignal,
  createPageSignal,
  createQuestionSignal,
  createSolutionSignal,
  fenceQuestion,
} from '../../service/courseware/lesson';
import { answers } from '../../service/peers/answers';
import { settings } from '../../service/peers/settings';
import { enterClass, leaveByPage, untilWindowFilled } from './classrooms';
import { CLASSROOM, type Context, HOME_PAGE, type Step } from './context';
import { findClass } from './signals';

export const lessonSteps: Step[] = [
  ["the lesson's pages follow the teacher", followPages],
  ['a question opens, and its answer reaches the teacher', answerQuestion],
  ['a question is answered by dragging shapes into baskets', dragShapes],
  ["a question's page crashes, and comes back with the choice", crashQuestionPage],
  ["the room's page crashes, and the same question returns", crashRoomPage],
  ['the browser crashes, and the client returns to the question', crashBrowser],
  ['the client is killed as it sends an answer; it counts once', killClient],
  ['the student leaves the lesson for the home page', leaveByPage],
];

/** The last question's id. It begins at the present time, so that no id was ever answered before. */
let lastQuestionId = Math.floor(Date.now() / 1000);
const OPTION_SELECTORS = [...fenceQuestion.options.keys()].map(index => `label:nth-of-type(${index + 1})`);

/** The class as its teacher has it: it sends signals to the students. */
let classRoom: Awaited<ReturnType<typeof findClass>>['room'];
const findAnswers = (interactId: number) =>
  answers.handedIn.filter(answer => answer.interactId === interactId);

/** The page of this courseware, in its container. */
const findCourseware = ({ client }: Context, name: CoursewareName, typeNumbers = sourceTypes) =>
  client.findPage(`/${typeNumbers[name]}_`, 30_000);

/** Waits for the page that shows the question: one that was opened ahead of the question may be replaced by another. */
export async function findQuestion(
  context: Context,
  name: CoursewareName,
  selector: string,
  typeNumbers?: typeof sourceTypes,
): Promise<number> {
  return waitFor('the question', 30_000, async () => {
    const { id } = await findCourseware(context, name, typeNumbers);
    const isThere = await context.client
      .run(id, `document.querySelector('${selector}') !== null`)
      .catch(() => false);
    return isThere ? id : undefined;
  });
}

/** Waits until the page has got its place on the board and has been painted there. */
async function untilSeen({ client }: Context, pageId: number): Promise<void> {
  await client.until(pageId, 'innerWidth > 400');
  await client.run(pageId, 'new Promise(done => requestAnimationFrame(() => setTimeout(done, 500)))');
}

/**
 * Clicks an option until it is shown as chosen, and returns the id of the question's page. On a slow computer a
 * question misses clicks while it opens, and the client restarts its page if it isn't ready in time.
 */
async function choose(context: Context, optionIndex: number): Promise<number> {
  const { client } = context;
  return waitFor('the choice', 30_000, async () => {
    const { id } = await findCourseware(context, 'choice');
    const hasElement = (selector: string) =>
      client.run(id, `document.querySelector('${selector}') !== null`).catch(() => false);
    if (!(await hasElement(OPTION_SELECTORS[optionIndex]!))) return undefined;
    await client.click(id, OPTION_SELECTORS[optionIndex]!).catch(() => {});
    return (await hasElement(`${OPTION_SELECTORS[optionIndex]}.chosen`)) ? id : undefined;
  });
}

async function closeQuestion({ client }: Context, name: CoursewareName): Promise<void> {
  classRoom.send(createCloseSignal(name));
  await waitFor('the end of the question', 10_000, async () => {
    const views = (await client.listWindows()).flatMap(window => window.views);
    return !views.some(({ url }) => url.includes(`/${sourceTypes[name]}_`));
  });
}

async function joinClass(context: Context): Promise<void> {
  await enterClass(context, 'live');
  const { id, room } = await findClass(context);
  await untilWindowFilled(context, id);
  // The lesson begins to play when the page asks for its teacher, so it can't be stopped before.
  await context.client.until(id, `document.body.innerText.includes('林老师')`);
  classRoom = room;
  classRoom.stop();
}

async function followPages(context: Context) {
  const { client, photograph } = context;
  await joinClass(context);
  const { id } = await findCourseware(context, 'pages');
  // The lesson played by itself until it was stopped, so a question may be open.
  for (const name of ['choice', 'drag'] as const) await closeQuestion(context, name);
  classRoom.send(createPageSignal(1));
  await client.until(id, `document.body.innerText.includes('小蚂蚁')`);
  await untilSeen(context, id);
  await photograph('lesson-page');
  classRoom.send(createPageSignal(2));
  await client.until(id, `document.body.innerText.includes('量一量')`);
}

async function answerQuestion(context: Context) {
  const { client, photograph } = context;
  const interactId = ++lastQuestionId;
  classRoom.send(createQuestionSignal('choice', { interactId, question: fenceQuestion }));
  const id = await choose(context, 1);
  await photograph('question');
  await client.click(id, '.button');
  await client.until(id, `document.body.innerText.includes('老师收到你的答案啦')`);
  assert.deepEqual(
    findAnswers(interactId).map(({ value }) => value),
    [1],
  );
  classRoom.send(createSolutionSignal('choice', { solution: 1 }));
  await client.until(id, `document.body.innerText.includes('答对啦')`);
  await photograph('question-solved');
  await closeQuestion(context, 'choice');
}

async function dragShapes(context: Context) {
  const { client, photograph } = context;
  const interactId = ++lastQuestionId;
  classRoom.send(createQuestionSignal('drag', { interactId, question: basketQuestion }));
  const id = await findQuestion(context, 'drag', '.thing');
  for (const _ of basketQuestion.items) {
    await client.drag(id, '[data-place="-1"] .thing', '[data-place="0"]');
    // The other shapes move together on the table.
    await delay(400);
  }
  await photograph('shapes-in-basket');
  await client.click(id, 'footer .button');
  await client.until(id, `document.body.innerText.includes('老师收到你的答案啦')`);
  assert.equal(findAnswers(interactId).length, 1);
  await closeQuestion(context, 'drag');
}

async function crashQuestionPage(context: Context) {
  const { client, photograph } = context;
  classRoom.send(createQuestionSignal('choice', { interactId: ++lastQuestionId, question: fenceQuestion }));
  const id = await choose(context, 2);
  await client.crash(id);
  await untilChoiceShown(context, id);
  await photograph('question-again');
}

async function crashRoomPage(context: Context) {
  const { client, photograph } = context;
  const previousPage = await findCourseware(context, 'choice');
  // Then the question has to be started and changed again.
  classRoom.send(createChangeSignal('choice', { interactId: lastQuestionId, question: fenceQuestion }));
  await client.crash((await client.findPage(CLASSROOM)).id);
  await untilChoiceShown(context, previousPage.id);
  const lessonPages = await findCourseware(context, 'pages');
  await client.until(lessonPages.id, `document.body.innerText.includes('量一量')`);
  await photograph('room-again');
}

async function untilChoiceShown(context: Context, lostPageId?: number): Promise<void> {
  const { client } = context;
  await waitFor('the question once more', 40_000, async () => {
    const page = await findCourseware(context, 'choice');
    const isChosenCode = `document.querySelector('.chosen')?.innerText.includes('24')`;
    return page.id !== lostPageId && client.run(page.id, isChosenCode).catch(() => false);
  });
}

/** When its browser dies, the client ends and starts again by itself. Here this script starts it again. */
async function crashBrowser(context: Context) {
  const interactId = lastQuestionId;
  await context.client.crashBrowser().catch(() => {});
  assert.equal(await context.client.whenEnded, 1);
  const endTime = performance.now();
  context.restart();
  await context.client.findPage(CLASSROOM, 60_000);
  await untilChoiceShown(context);
  const returnTimeMs = Math.round(performance.now() - endTime);
  const { id } = await findCourseware(context, 'choice');
  await context.photograph('question-after-restart');
  await context.client.click(id, 'footer .button');
  await context.client.until(id, `document.body.innerText.includes('老师收到你的答案啦')`);
  assert.equal(findAnswers(interactId).length, 1);
  await closeQuestion(context, 'choice');
  return `after ${returnTimeMs} ms`;
}

/** The service takes the answer and doesn't say so; the student starts the client again and goes back to class. */
async function killClient(context: Context) {
  answers.fault = 'silent';
  classRoom.send(createQuestionSignal('choice', { interactId: ++lastQuestionId, question: fenceQuestion }));
  const questionPageId = await choose(context, 2);
  await context.client.click(questionPageId, 'footer .button');
  await waitFor('the answer', 10_000, async () => findAnswers(lastQuestionId).length > 0);
  context.client.process.kill('SIGKILL');
  await context.client.whenEnded;
  answers.fault = undefined;
  // From now on the student's courseware is fetched on the way to class, before the room's page asks for it.
  Object.assign(settings.switches, { new_goclassroom_flow_v2: 1, new_goclassroom_flow_AI: 1 });
  context.restart();
  await context.client.findPage(HOME_PAGE, 30_000);
  await joinClass(context);
  const { id } = await findCourseware(context, 'choice');
  await context.client.until(id, `document.body.innerText.includes('老师收到你的答案啦')`);
  assert.equal(findAnswers(lastQuestionId).length, 1, 'counted once');
  await context.photograph('answer-arrived');
}
