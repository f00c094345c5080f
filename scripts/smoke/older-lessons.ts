/** Lessons of former years, from the home page and without a network. Begins and ends on the home page. */
import { strict as assert } from 'node:assert';
import { readFile } from 'node:fs/promises';
import { readMemoryMB } from '../../bench/processes';
import { waitFor } from '../../driver/client';
import { olderLessons } from '../../service/peers/older-lessons';
import { updates } from '../../service/peers/updates';
import { noteEntry, untilEntryAllowed, untilHome } from './classrooms';
import { type Context, HOME_PAGE, listStoredFiles, OFFLINE_HOME, type Step, waitForRequest } from './context';

export const olderLessonSteps: Step[] = [
  ['an older lesson plays, with each chat line at its second', playLesson],
  ['the question of the older lesson is answered again', answerQuestion],
  ['a newer client is offered during an older lesson, if a script asks for it', offerUpdate],
  ['the older lesson resumes where the student left off', resumeLesson],
  ['an older lesson in three parts continues in its next room', changeRoom],
  ['an older lesson plays on while its service fails', playWithoutAnswers],
  ['older lessons are downloaded, one by one or as a course', downloadOlderLessons],
  ['without a network the older lessons play from the disk', playWithoutNetwork],
];

const cardSelector = (index: number) => `main li:nth-of-type(${index})`;
const ONE_PART_PAGE = '/videoplayer?';
const THREE_PARTS_PAGE = '/videoplayer_tss?';
const PLAYED_SECONDS_CODE = `document.querySelector('video').currentTime`;
const isAfterCode = (second: number) => `document.querySelector('video')?.currentTime > ${second}`;

export async function openOlderLesson(
  { client }: Context,
  index: number,
  addressPart: string,
): Promise<number> {
  const { id } = await client.findPage(HOME_PAGE);
  await client.click(id, 'nav .section:nth-of-type(4)');
  await untilEntryAllowed();
  await client.click(id, `${cardSelector(index)} .play`);
  noteEntry();
  return (await client.findPage(addressPart)).id;
}

export async function leaveOlderLesson({ client }: Context, pageId: number): Promise<void> {
  await client.click(pageId, '[aria-label=退出教室]');
  // The page may be gone before the click is answered.
  await client.click(pageId, '[role=dialog] .leaving button:last-child').catch(() => {});
}

async function playLesson(context: Context) {
  const { client, photograph } = context;
  const strangeMessage = '<img src=x onerror="document.title=1">画好了';
  olderLessons.chatTexts = ['老师好！', strangeMessage, '<b>选 A</b>'];
  const id = await openOlderLesson(context, 1, ONE_PART_PAGE);
  await client.until(id, isAfterCode(9));
  await photograph('older-lesson');
  const [text, title] = (await client.run(
    id,
    `[document.querySelector('.chat').innerText, document.title]`,
  )) as string[];
  assert(text!.includes(strangeMessage), text);
  assert.equal(title, '课程回放');
  assert.equal(
    await client.run(id, `document.querySelector('.lesson-name').innerText`),
    '折扣：50% 就是一半（讲解 & 练习）',
  );
}

async function answerQuestion({ client, photograph }: Context) {
  const { id } = await client.findPage(ONE_PART_PAGE);
  await client.until(id, `document.querySelector('.option') !== null`, 30_000);
  await client.click(id, '.card > .button');
  await client.until(id, `document.body.innerText.includes('不能提交，请完成作答！')`);
  await client.click(id, '.option:nth-of-type(3)');
  await client.click(id, '.option:nth-of-type(1)');
  await photograph('older-question');
  await client.click(id, '.card > .button');
  await client.until(id, `document.body.innerText.includes('答对了')`);
  await photograph('older-answer');
  await client.click(id, '.result .close');
}

async function offerUpdate({ client, photograph }: Context) {
  const { id } = await client.findPage(ONE_PART_PAGE);
  updates.offer = { forceUpdate: 0 };
  await client.run(id, `GLOBAL_BUS.emit('checkUpdate', false)`);
  await client.until(id, `document.body.innerText.includes('1、课堂画面更清晰了')`);
  await photograph('older-lesson-update');
  await client.click(id, '.update-version .close');
  updates.offer = undefined;
}

async function isTimeLogged(context: Context): Promise<boolean> {
  const logPaths = (await listStoredFiles(context)).filter(path => path.endsWith('.log'));
  const texts = await Promise.all(logPaths.map(path => readFile(path, 'utf8')));
  return texts.some(text => text.includes('inclass'));
}

async function resumeLesson(context: Context) {
  const { client } = context;
  const { id } = await client.findPage(ONE_PART_PAGE);
  const second = Number(await client.run(id, PLAYED_SECONDS_CODE));
  await leaveOlderLesson(context, id);
  await untilHome(context);
  await waitFor('the note of the time watched', 5000, () => isTimeLogged(context));
  const roomPageId = await openOlderLesson(context, 1, ONE_PART_PAGE);
  const resumedSecond = Number(
    await client.until(roomPageId, `document.querySelector('video')?.videoWidth && ${PLAYED_SECONDS_CODE}`),
  );
  assert(Math.abs(resumedSecond - second) < 4, `left at ${second}, found at ${resumedSecond}`);
  await leaveOlderLesson(context, roomPageId);
  await untilHome(context);
  return `left at ${second.toFixed(1)}, found at ${resumedSecond.toFixed(1)}`;
}

/** Reads the controls by `textContent`, which also has the text of controls that have faded out. */
async function changeRoom(context: Context) {
  const { client, photograph } = context;
  const id = await openOlderLesson(context, 3, THREE_PARTS_PAGE);
  await client.until(id, isAfterCode(1));
  const memoryBeforeMB = readMemoryMB(client.process.pid!);
  await client.until(id, isAfterCode(2));
  await photograph('older-rooms');
  assert.equal(
    await client.run(id, `document.querySelector('.current').textContent.replace(/\\s/g, '')`),
    '主讲林老师',
  );
  await client.until(id, isAfterCode(4));
  await client.run(id, `document.querySelector('video').currentTime = 79`);
  await client.until(
    id,
    `document.querySelector('.current').textContent.includes('课后辅导') && ${isAfterCode(1)}`,
  );
  // The teacher's picture is copied frame by frame from the film; the browser must not keep these copies in memory.
  const growthMB = Math.round(readMemoryMB(client.process.pid!) - memoryBeforeMB);
  assert(growthMB < 100, `it takes ${growthMB} MB more by now`);
  await leaveOlderLesson(context, id);
  await untilHome(context);
}

async function playWithoutAnswers(context: Context) {
  const { client, photograph } = context;
  for (const fault of ['refusing', 'nonsense', 'silent'] as const) {
    olderLessons.fault = fault;
    const id = await openOlderLesson(context, 2, THREE_PARTS_PAGE);
    await client.until(id, isAfterCode(2));
    if (fault !== 'silent') await client.until(id, `document.body.innerText.includes('聊天记录暂时看不到')`);
    await photograph(`older-${fault}`);
    await leaveOlderLesson(context, id);
    await untilHome(context);
  }
  olderLessons.fault = undefined;
}

async function downloadOlderLessons({ client, service }: Context) {
  const { id } = await client.findPage(HOME_PAGE);
  const isThereCode = (index: number) =>
    `document.querySelector('${cardSelector(index)}')?.dataset.state === 'there'`;
  await client.click(id, `${cardSelector(1)} .button`);
  await client.until(id, isThereCode(1));
  await client.click(id, '.download-course');
  for (const index of [2, 3, 4]) await client.until(id, isThereCode(index));
  for (const lessonId of ['7102', '7103', '7104']) {
    await waitForRequest(
      service,
      '/elearning/lesson/downloadfinish',
      ({ query }) => query.lessonId === lessonId,
    );
  }
}

async function playWithoutNetwork(context: Context) {
  const { service, photograph } = context;
  service.setReachable(false);
  await context.client.quit();
  context.restart();
  const { client } = context;
  const { id } = await client.findPage(OFFLINE_HOME);
  await client.click(id, '.cached');
  await client.click(id, '[role=tab]:nth-of-type(2)');
  for (const [title, address] of [
    ['折扣：50% 就是一半（讲解 & 练习）', '/videoplayer.html?'],
    ['春天的诗', '/videoplayer_tss.html?'],
    ['数学复习课', '/videoplayer_tss.html?'],
  ] as const) {
    const rowCode = `[...document.querySelectorAll('main li')].find(row => row.innerText.includes('${title}'))`;
    await client.until(id, `${rowCode}?.querySelector('.go-play') != null`);
    await untilEntryAllowed();
    await client.run(id, `${rowCode}.querySelector('.go-play').click()`);
    noteEntry();
    const roomPage = await client.findPage(address);
    await client.until(roomPage.id, isAfterCode(2));
    await client.until(roomPage.id, `document.body.innerText.includes('聊天记录暂时看不到')`);
    assert.equal(await client.run(roomPage.id, `document.querySelector('.lesson-name').innerText`), title);
    const hasRooms = await client.run(roomPage.id, `document.querySelector('.room-select') !== null`);
    assert.equal(hasRooms, title === '数学复习课');
    await photograph('older-train');
    await leaveOlderLesson(context, roomPage.id);
    await untilHome(context, OFFLINE_HOME);
  }
  service.setReachable(true);
  const home = await client.findPage(HOME_PAGE);
  await client.until(home.id, `document.body.innerText.includes('今天也一起出发吧')`);
}
