/** Practice before class: every question, whatever fails on the way. These steps begin and end on the home page. */
import { strict as assert } from 'node:assert';
import { setTimeout as delay } from 'node:timers/promises';
import { waitFor } from '../../driver/client';
import { setFaults } from '../../service/peers/package-files';
import { practiceAnswers } from '../../service/peers/practice';
import { practicePlans } from '../../service/practice';
import { type Context, HOME_PAGE, type Step } from './context';

export const practiceSteps: Step[] = [
  ['the student practises until every question is answered', practise],
  ['a practice package fails, and loads at a later try', breakPracticePackage],
  ['the practice game crashes; the student goes on at the same question', crashGame],
  ['the practice goes on while the network is away', practiseWithoutNetwork],
];

const [warmUpPractice, wordPractice] = practicePlans as [
  (typeof practicePlans)[0],
  (typeof practicePlans)[0],
];
/** The game engine's package, by its source type. */
const GAME_PAGE = '/352_';
/** How long a view takes to be drawn after it has grown to its full size. */
const DRAWING_MS = 400;

const findGame = ({ client }: Context) => client.findPage(GAME_PAGE, 30_000);
const cardSelector = (practice: object) =>
  `main li:nth-of-type(${practicePlans.indexOf(practice as never) + 1})`;

async function openPractice({ client }: Context, practice: object): Promise<number> {
  const { id } = await client.findPage(HOME_PAGE);
  await client.click(id, 'nav .section:nth-of-type(2)');
  await client.click(id, `${cardSelector(practice)} .button`);
  return id;
}

/** Waits until the question can be seen. */
async function untilQuestionShown({ client }: Context, pageId: number, text: string): Promise<void> {
  await client.until(pageId, `innerWidth > 400 && document.body.innerText.includes(${JSON.stringify(text)})`);
  await delay(DRAWING_MS);
}

const clickLeaf = ({ client }: Context, pageId: number, optionIndex: number) =>
  client.click(pageId, `.leaf:nth-of-type(${optionIndex + 1})`);

function findAnswers({ id }: { id: string }): Map<number, number> | undefined {
  return [...practiceAnswers].find(([key]) => key.endsWith(id))?.[1];
}

async function practise(context: Context) {
  const { client, photograph } = context;
  const homePageId = await openPractice(context, warmUpPractice);
  await client.until(homePageId, `document.querySelector('progress')?.value > 0`);
  await photograph('practice-packages');
  const { id } = await findGame(context);
  for (const [index, { text, right }] of warmUpPractice.questions.entries()) {
    await untilQuestionShown(context, id, text);
    if (index === 0) await photograph('practice-question');
    if (index === 1) await clickLeaf(context, id, (right + 1) % 3);
    await clickLeaf(context, id, right);
    if (index === 1) await photograph('practice-answered');
  }
  await client.until(id, `document.body.innerText.includes('全部完成')`);
  await photograph('practice-done');
  await client.click(id, '[role=dialog] .button');
  await client.until(
    homePageId,
    `document.querySelector('${cardSelector(warmUpPractice)} .state')?.innerText === '已完成'`,
  );
  await photograph('practice-card');
  assert.deepEqual(
    [...findAnswers(warmUpPractice)!],
    warmUpPractice.questions.map(({ tid, right }, index) => [tid, index === 1 ? (right + 1) % 3 : right]),
  );
}

async function breakPracticePackage(context: Context) {
  const { client, photograph } = context;
  const packageName = `practice-${wordPractice.questions[1]!.tid}.zip`;
  setFaults({ [packageName]: { status: 503 } });
  const homePageId = await openPractice(context, wordPractice);
  await client.until(homePageId, `document.body.innerText.includes('练习没有下载完')`, 30_000);
  await photograph('practice-failed');
  await client.click(homePageId, '[role=dialog] .back');
  await client.until(homePageId, `document.querySelector('[role=dialog]') === null`);
  // The client itself requests the package several times.
  setFaults({ [packageName]: { failFirst: 2 } });
  await openPractice(context, wordPractice);
  const { id } = await findGame(context);
  await untilQuestionShown(context, id, wordPractice.questions[0]!.text);
  setFaults({});
}

async function crashGame(context: Context) {
  const { client, photograph } = context;
  const [firstQuestion, secondQuestion] = wordPractice.questions;
  const crashedPage = await findGame(context);
  await clickLeaf(context, crashedPage.id, firstQuestion!.right);
  await untilQuestionShown(context, crashedPage.id, secondQuestion!.text);
  await client.crash(crashedPage.id);
  const { id } = (await waitFor('the game once more', 30_000, async () => {
    const page = await findGame(context);
    return page.id !== crashedPage.id && page;
  })) as { id: number };
  await untilQuestionShown(context, id, secondQuestion!.text);
  await photograph('practice-again');
}

async function practiseWithoutNetwork(context: Context) {
  const { client } = context;
  const dispatchAtHome = async (eventName: string) =>
    client.run((await client.findPage(HOME_PAGE)).id, `dispatchEvent(new Event('${eventName}'))`);
  await dispatchAtHome('offline');
  const { id } = await findGame(context);
  for (const { text, right } of wordPractice.questions.slice(1)) {
    await untilQuestionShown(context, id, text);
    await clickLeaf(context, id, right);
  }
  await dispatchAtHome('online');
  // The last question is answered. The student leaves without waiting until the game says so.
  await client.run(id, `document.querySelector('.back').click()`);
  const home = await client.findPage(HOME_PAGE);
  await client.until(
    home.id,
    `document.querySelector('${cardSelector(wordPractice)} .state')?.innerText === '已完成'`,
  );
  assert.equal(findAnswers(wordPractice)!.size, wordPractice.questions.length);
  await client.click(home.id, 'nav .section:nth-of-type(1)');
}
