/** An AI class and what lies over its lesson: feedback, the catalogue, the end. Begins and ends on the home page. */
import { strict as assert } from 'node:assert';
import { setTimeout as delay } from 'node:timers/promises';
import { waitFor } from '../../driver/client';
import { ANCHOR_TYPE, MENU_TYPE } from '../../pages/overlays/ai/menu/catalogue';
import { SIGNAL } from '../../service/class/lessons';
import { aiOverlaySignals } from '../../service/class/overlay-signals';
import { aiSourceTypes } from '../../service/courseware/catalogue';
import { BASKET_SOLUTION } from '../../service/courseware/lesson';
import { packQuestions } from '../../service/courseware/packed-questions';
import { classServer } from '../../service/peers/class';
import { aiSignals, lessonFactsOf } from '../../service/room-facts';
import { listWeekLessons } from '../../service/week';
import { enterClass, leaveByWindow, untilHome } from './classrooms';
import { CLASSROOM, type Context, HOME_PAGE, type Step, waitForRequest } from './context';
import { findQuestion } from './lesson';

export const aiClassSteps: Step[] = [
  ['an AI class downloads and opens a question by itself', openQuestion],
  ['a right answer is celebrated, and the lesson continues', answerQuestion],
  ['the student jumps back by the catalogue of the AI class', useCatalogue],
  ['the other kinds of feedback open, and close by themselves', showOtherFeedback],
  ['the student leaves the AI lesson by its last screen', finishLesson],
];

const OVERLAY_PAGE = 'common-ui.html';
const MENU_PAGE = '#/menu';
const { lessonId } = listWeekLessons(new Date(), '').find(({ title }) => title === '周长大挑战')!;

async function enterAt({ client, ...context }: Context, seconds: number): Promise<void> {
  const homePage = await client.findPage(HOME_PAGE);
  const storedSecondCode = `localStorage['lesson-${lessonId}-' + JSON.parse(localStorage.win_student_userInfo).uid]`;
  // The classroom's page may still store its own place while it closes, so this writes until the value stays.
  await waitFor('the place in the lesson', 10_000, async () => {
    await client.run(homePage.id, `${storedSecondCode} = '${seconds}'`);
    await delay(500);
    return client.run(homePage.id, `${storedSecondCode} === '${seconds}'`);
  });
  await enterClass({ client, ...context }, 'ai');
  await client.findPage(CLASSROOM, 30_000);
}

const listViews = async ({ client }: Context) => (await client.listWindows()).flatMap(window => window.views);
const findOverlayView = async (context: Context) =>
  (await listViews(context)).find(({ url }) => url.includes(OVERLAY_PAGE) && !url.includes(MENU_PAGE))!;

/** Waits until nothing covers the lesson: of the overlays' views only one is left, and it has no size. */
async function untilLessonUncovered(context: Context): Promise<void> {
  await waitFor('a lesson with nothing over it', 15_000, async () => {
    const overlayViews = (await listViews(context)).filter(({ url }) => url.includes(OVERLAY_PAGE));
    return overlayViews.length === 1 && overlayViews[0]!.bounds.width === 0;
  });
}

/** Enters the lesson just before its last question, whose package is still being downloaded. */
async function openQuestion(context: Context) {
  const { client, photograph } = context;
  await enterAt(context, packQuestions(aiSignals).questions.at(-1)!.at - 2);
  await waitForRequest(context.service, '/classme/student/aiclassroom/videoInfo');
  const id = await findQuestion(context, 'drag', '.thing', aiSourceTypes);
  await client.until(id, `document.querySelectorAll('.thing').length === ${BASKET_SOLUTION.length}`);
  await photograph('ai-question');
}

async function answerQuestion(context: Context) {
  const { client, photograph } = context;
  const { id } = await client.findPage(`/${aiSourceTypes.drag}_`);
  for (const basket of BASKET_SOLUTION) {
    await client.drag(id, '[data-place="-1"] .thing', `[data-place="${basket}"]`);
    await delay(400);
  }
  await client.click(id, 'footer .button');
  const overlayPage = await client.findPage(OVERLAY_PAGE);
  await client.until(overlayPage.id, `document.querySelectorAll('.figure img').length === 2`);
  await photograph('ai-right-begins');
  await delay(1500);
  await photograph('ai-right');
  await untilLessonUncovered(context);
  const roomPage = await client.findPage(CLASSROOM);
  await client.until(roomPage.id, `document.querySelector('.player button').innerText === '暂停'`);
}

async function useCatalogue(context: Context) {
  const { client, photograph } = context;
  const roomPage = await client.findPage(CLASSROOM);
  const openMenu = async () => {
    await client.click(roomPage.id, '.player .menu');
    const menuPage = await client.findPage(MENU_PAGE);
    const standsStillScript = `innerWidth > 0 && document.querySelector('aside.shown')?.getAnimations().length === 0`;
    await client.until(menuPage.id, standsStillScript);
    return menuPage.id;
  };
  const menuPageId = await openMenu();
  await client.click(menuPageId, '.row.locked');
  await photograph('ai-catalogue');
  await scrollLongCatalogue(context, menuPageId);
  await client.click(menuPageId, 'header button');
  await untilLessonUncovered(context);
  await client.click(await openMenu(), '.row:not(.locked)');
  await untilLessonUncovered(context);
  await client.until(roomPage.id, `document.querySelector('.player output').innerText < '1'`);
  await closeWhileAsked(context, roomPage.id, await openMenu());
}

/** An overlay that closes while the student is asked whether to leave must not come back afterwards. */
async function closeWhileAsked(context: Context, roomPageId: number, menuPageId: number) {
  const { client } = context;
  const roomWindow = (await client.listWindows()).find(({ views }) =>
    views.some(({ id }) => id === menuPageId),
  )!;
  await client.close(roomWindow.id);
  await client.until(roomPageId, `document.querySelector('.question') !== null`);
  await delay(500);
  await client.run(menuPageId, `document.querySelector('header button').click()`);
  await delay(500);
  await client.click(roomPageId, '.question .button');
  await untilLessonUncovered(context);
}

/** A catalogue of forty items must scroll to the present one, which here is the same for the whole lesson. */
async function scrollLongCatalogue({ client }: Context, menuPageId: number) {
  const [END, currentSection, currentItem] = [1e6, 2, 5];
  const createItem = (sectionIndex: number, itemIndex: number) => ({
    name: `${sectionIndex + 1}.${itemIndex + 1}`,
    startTime: itemIndex > currentItem ? END : 0,
    anchorType:
      sectionIndex === currentSection && itemIndex === currentItem ? ANCHOR_TYPE.VIDEO : ANCHOR_TYPE.TROPHY,
  });
  const updateList = Array.from({ length: 4 }, (_, sectionIndex) => ({
    type: MENU_TYPE.PARENT,
    name: `第 ${sectionIndex + 1} 节`,
    endTime: END,
    subDir: Array.from({ length: 10 }, (_, itemIndex) => createItem(sectionIndex, itemIndex)),
  }));
  const params = { updateList, currDuration: 1 };
  for (const isShow of [false, true]) {
    await client.run(
      menuPageId,
      `UIInject(${JSON.stringify({ type: 'Menu', params: { ...params, isShow } })})`,
    );
  }
  await client.until(
    menuPageId,
    `(() => {
      const [list, item] = ['.list', '.current'].map(name => document.querySelector(name)?.getBoundingClientRect());
      return item && Math.abs(item.top - list.top) < 2;
    })()`,
  );
}

/** Shows the kinds of feedback that this lesson doesn't give by itself. */
async function showOtherFeedback(context: Context) {
  const { client, photograph } = context;
  const { id } = await findOverlayView(context);
  const { url } = await client.findPage(CLASSROOM);
  const room = classServer.getRoom(new URL(url).searchParams.get('liveRoomId')!);
  for (const name of ['答错了', '简单答对', '简单答错', '已提交'] as const) {
    room.send({ sig_no: SIGNAL.aiOverlay, data: aiOverlaySignals[name] });
    await client.until(id, `document.querySelector('.content, .rows') !== null`);
    await delay(900);
    await photograph(`ai-${name}`);
    await untilLessonUncovered(context);
  }
}

async function finishLesson(context: Context) {
  const { client, photograph } = context;
  const [roomWindow] = (await client.listWindows()).filter(window => window.views.length > 0);
  await leaveByWindow(context, roomWindow!.id);
  const { seconds } = lessonFactsOf(lessonId, { uid: '', name: '' })!.recording!;
  await enterAt(context, seconds - 2);
  const { id } = await client.findPage(OVERLAY_PAGE);
  await client.until(id, `document.querySelector('.ready') !== null`);
  await delay(500);
  await photograph('ai-class-over');
  assert.deepEqual(
    await client.run(
      id,
      `[...document.querySelectorAll('.choices button')].map(({ innerText }) => innerText)`,
    ),
    ['再学一遍', '退出教室'],
  );
  await client.click(id, '.choices .primary');
  await untilHome(context);
}
