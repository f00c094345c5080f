/** What the client lends to older pages of the service. Begins and ends on the home page. */
import { strict as assert } from 'node:assert';
import { waitFor } from '../../driver/client';
import { beginExam, classExam, EXAM_QUESTIONS } from '../../service/peers/class-exam';
import { marks } from '../../service/peers/marks';
import { olderLessons } from '../../service/peers/older-lessons';
import { enterClass, untilHome } from './classrooms';
import { type Context, HOME_PAGE, type Step, waitForRequest } from './context';
import { leaveOlderLesson, openOlderLesson } from './older-lessons';

export const olderWidgetSteps: Step[] = [
  ['an answer to a question in an older class earns points', answerQuestion],
  ['an exam in an older class is left, resumed and handed in', answerExam],
  ['after the exam the student reads which answers were right', readExam],
  ['the teacher ends an exam, and collects an unfinished paper', collectExam],
  ['an exam whose service fails says so, and can be tried again', breakExamService],
  ['reading, course offers and marks work in an older class', tryOtherWidgets],
  ['a moment of an older lesson is marked, and found again', markMoment],
  ['the service for marks fails, and the lesson plays on', breakMarkService],
];

const OLDER_CLASS = '/student/mix-room-live/older';
const hasTextCode = (text: string) => `document.body.innerText.includes('${text}')`;
/** Whether the list has scrolled to its end, or stands still: while it moves, a click would miss. */
const IS_AT_END_CODE = `(({ scrollTop, clientHeight, scrollHeight }) => scrollTop + clientHeight > scrollHeight - 2)(document.querySelector('.list'))`;
const IS_AT_REST_CODE = `new Promise(done => {
  const list = document.querySelector('.list');
  const { scrollTop } = list;
  setTimeout(() => done(scrollTop > 0 && list.scrollTop === scrollTop), 100);
})`;
const articleSelector = (number: number) => `article[data-number="${number}"]`;

async function openClass(context: Context): Promise<number> {
  await enterClass(context, 'web');
  return (await context.client.findPage(OLDER_CLASS)).id;
}
async function leaveClass(context: Context, pageId: number): Promise<void> {
  await context.client.click(pageId, 'header .leave');
  await context.client.click(pageId, '.question .leave');
  await untilHome(context);
}

async function answerQuestion(context: Context) {
  const { client, photograph, service } = context;
  olderLessons.isAsking = true;
  const id = await openClass(context);
  await client.click(id, '.card .option:nth-of-type(2)');
  olderLessons.isAsking = false;
  await photograph('class-question');
  await client.click(id, '.card > .button');
  const { body } = await waitForRequest(service, '/student/api/class-exam/submitExercise');
  assert.deepEqual(JSON.parse(body).exerciseList, [{ exerciseId: '88', result: 'B' }]);
  await client.until(id, `document.querySelector('.credit-score.shown') !== null`);
  await photograph('class-answer');
  await client.click(id, '.result .close');
  await client.until(id, hasTextCode('秒后自动关闭'));
  await photograph('class-thanks');
  await client.until(id, `!${hasTextCode('秒后自动关闭')}`);
  await leaveClass(context, id);
}

/** A question with scripts, a link and styles, which the page has to take out: its author may write anything. */
const STRANGE_TITLE = `<img src=x onerror="document.title='x'"><a href="https://x.example">苍耳</a>的种子怎么去<i>旅行</i>？<div style="position:fixed;inset:0" onclick="document.title='x'"></div>`;

async function answerExam(context: Context) {
  const { client, photograph } = context;
  EXAM_QUESTIONS[1]!.title = STRANGE_TITLE;
  beginExam();
  const id = await openClass(context);
  await client.until(id, hasTextCode('立即答题'));
  await photograph('exam-start');
  await client.click(id, '.before-exam .button');
  await client.until(id, `document.querySelectorAll('.in-exam .cell').length === 7`);
  const title = await client.run(id, 'document.title');
  for (const [number, option] of [
    [1, 2],
    [2, 1],
    [5, 1],
    [5, 3],
  ]) {
    await client.click(id, `${articleSelector(number!)} .option:nth-of-type(${option})`);
  }
  await client.click(id, `${articleSelector(2)} .mark`);
  await photograph('exam-paper');
  assert.equal(await client.run(id, 'document.title'), title);
  assert.equal(
    await client.run(id, `document.querySelectorAll('.in-exam a, [onclick], [onerror]').length`),
    0,
  );

  // The student leaves the paper, and the class, and finds the answers again.
  await client.click(id, '.class-exam .close');
  await client.until(id, hasTextCode('确定要直接退出吗？'));
  await client.click(id, '.in-exam [role=dialog] footer button:last-child');
  await waitFor('kept answers', 5000, async () => classExam.examlist.length === 7);
  await client.until(id, `document.querySelector('#examBtn').innerText.startsWith('测试已进行')`);
  await client.run(id, 'location.reload()');
  await client.until(id, `document.querySelectorAll('.in-exam .cell.done').length === 3`);

  await client.click(id, '.in-exam .cell:nth-of-type(7)');
  await client.until(id, IS_AT_END_CODE);
  await client.click(id, `${articleSelector(7)} .option:nth-of-type(2)`);
  await photograph('exam-gaps');
  await client.click(id, 'aside .button');
  await client.until(id, hasTextCode('还有3道题未作答，确认提交试卷吗？'));
  await photograph('exam-question');
  await client.click(id, '.in-exam [role=dialog] footer button:last-child');
  await client.until(id, `document.querySelector('.after-exam .rank')?.innerText === 'A'`);
  await photograph('exam-result');
  await leaveClass(context, id);
}

async function readExam(context: Context) {
  const { client, photograph } = context;
  const id = await openClass(context);
  await client.until(id, hasTextCode('课后可以查看堂堂测结果'));
  await client.click(id, '.class-exam .close');
  await client.click(id, '.review');
  await client.click(id, '.class-exam:nth-of-type(2) .cell:nth-of-type(6)');
  await client.until(id, hasTextCode('未作答'));
  await client.until(id, IS_AT_REST_CODE);
  await client.click(id, `${articleSelector(6)} .mark`);
  await client.until(id, hasTextCode('已添加错题本'));
  await photograph('exam-review');
  assert.deepEqual(classExam.notebookTids, ['e6_1']);
  await leaveClass(context, id);
}

async function collectExam(context: Context) {
  const { client, photograph } = context;
  beginExam();
  const id = await openClass(context);
  await client.click(id, '.before-exam .button');
  await client.click(id, `${articleSelector(1)} .option:nth-of-type(2)`);
  classExam.fault = 'refusing';
  classExam.status = 2;
  await client.until(id, hasTextCode('网络状态不佳，提交失败'));
  await photograph('exam-not-collected');
  classExam.fault = undefined;
  await client.click(id, '.in-exam [role=dialog] footer button:last-child');
  await client.until(id, `document.querySelector('.after-exam .rank')?.innerText === 'B'`);
  await leaveClass(context, id);
}

async function breakExamService(context: Context) {
  const { client } = context;
  beginExam();
  const id = await openClass(context);
  for (const fault of ['refusing', 'nonsense'] as const) {
    classExam.fault = fault;
    await client.until(id, `document.querySelector('.before-exam .button:enabled') !== null`);
    await client.click(id, '.before-exam .button');
    await client.until(id, `${hasTextCode('提交失败，请重试')} && ${hasTextCode('点击重试')}`);
  }
  classExam.fault = undefined;
  await client.click(id, '.before-exam .button');
  await client.until(id, `document.querySelector('.in-exam') !== null`);
  await leaveClass(context, id);
}

async function tryOtherWidgets(context: Context) {
  const { client, photograph } = context;
  const id = await openClass(context);
  await client.click(id, '.class-exam .close');
  await client.click(id, '.reading');
  await client.until(id, hasTextCode('The seeds travel with the wind.'));
  await photograph('read-after');
  await client.click(id, '.new-sub .close');
  await client.click(id, '.courses');
  await client.click(id, '.slide-subject [aria-label=下一页]');
  await client.until(
    id,
    `document.querySelector('.slide-subject nav button:last-child').ariaCurrent === 'true'`,
  );
  await client.until(id, `document.querySelector('.slide-subject ul').getAnimations().length === 0`);
  await client.click(id, '.slide-subject li:last-child .button');
  await client.until(id, hasTextCode('已经加入选课单'));
  await photograph('other-courses');
  await client.click(id, '.slide-subject .close');

  await client.click(id, '.sign');
  await client.until(id, `document.querySelector('.panel img')?.naturalWidth > 0`);
  await photograph('class-mark');
  await client.click(id, '.panel .close');
  await client.click(id, '.video-marks [role=dialog] footer button');
  assert.equal(marks.list.length, 1);
  marks.list = [];
  await leaveClass(context, id);
}

const MARKED_LESSON = '/student/lesson/marked';
const PLAYED_SECONDS_CODE = `document.querySelector('video').currentTime`;

/** Presses a button of the controls, which appear when the pointer moves. */
async function clickControl({ client }: Context, pageId: number, label: string): Promise<void> {
  await client.click(pageId, '.lesson-name');
  await client.until(pageId, `getComputedStyle(document.querySelector('.bars')).transform === 'none'`);
  await client.click(pageId, `button[aria-label=${label}]`);
}

async function markMoment(context: Context) {
  const { client, photograph } = context;
  const id = await openOlderLesson(context, 4, MARKED_LESSON);
  await client.until(id, `document.querySelector('video')?.currentTime > 3`);
  const second = Number(await client.run(id, PLAYED_SECONDS_CODE));
  await clickControl(context, id, '标记');
  await client.until(id, hasTextCode('标记成功，你还可以添加标签'));
  await client.until(id, `document.querySelector('.panel img').naturalWidth > 0`);
  await photograph('mark-panel');
  await client.click(id, '.tag');
  await client.until(id, hasTextCode('可在【回放】或【我的标记】中查看标记处回放'));
  await photograph('first-mark');
  await client.click(id, '.video-marks [role=dialog] footer button');
  const [mark] = marks.list;
  assert(mark && Math.abs(mark.signtime - second) < 3, `${mark?.signtime} for ${second}`);
  assert.equal(mark.titletype, 1);

  await client.run(id, `document.querySelector('video').currentTime = 60`);
  await clickControl(context, id, '我的标记');
  await client.until(id, `document.querySelector('.mark-list img')?.naturalWidth > 0`);
  await photograph('marks');
  await client.click(id, '.mark-list .picture');
  await client.until(id, `${PLAYED_SECONDS_CODE} < 30`);
  await client.click(id, '.mark-list .delete');
  await client.click(id, '.mark-list .really');
  await client.until(id, hasTextCode('这节课还没有标记'));
  assert.deepEqual(marks.list, []);
}

async function breakMarkService(context: Context) {
  const { client, photograph } = context;
  const { id } = await client.findPage(MARKED_LESSON);
  for (const fault of ['refusing', 'nonsense', 'silent'] as const) {
    marks.fault = fault;
    await clickControl(context, id, '我的标记');
    await client.until(id, hasTextCode('标记暂时看不到，课程可以照常看'));
    await client.run(id, `document.querySelector('.live-toast').remove()`);
    await clickControl(context, id, '标记');
    await client.until(id, hasTextCode('点击重试，可继续标记该处重点'));
    await photograph(`marks-${fault}`);
    await client.click(id, '.video-marks [role=dialog] footer button');
  }
  marks.fault = undefined;
  const second = Number(await client.run(id, PLAYED_SECONDS_CODE));
  await client.until(id, `${PLAYED_SECONDS_CODE} > ${second}`);
  await leaveOlderLesson(context, id);
  await untilHome(context);
  await client.click((await client.findPage(HOME_PAGE)).id, 'nav .section:nth-of-type(1)');
}
