/** Overlays over a lesson: opened by the teacher's signals and the student's buttons, and closed without a trace. */
import { strict as assert } from 'node:assert';
import { setTimeout as delay } from 'node:timers/promises';
import { waitFor } from '../../driver/client';
import { SIGNAL } from '../../service/class/lessons';
import { type OverlayName, overlaySignals } from '../../service/class/overlay-signals';
import { classServer } from '../../service/peers/class';
import { photos } from '../../service/peers/room';
import { enterClass, leaveByPage } from './classrooms';
import { CLASSROOM, type Context, type Step } from './context';

export const overlaySteps: Step[] = [
  ['the student enters a class in which overlays will open', context => joinClass(context)],
  ['overlays open over the lesson, and close by themselves', watchOverlays],
  ['the energy board folds, and ends with the result', followEnergy],
  ['the student photographs a drawing and hands it in', photographDrawing],
  ['the help centre ends a question that hangs', askForHelp],
  ["overlays that fail or crash don't cover the lesson", openNonsense],
  ['the student leaves the class with the overlays', leaveByPage],
  ['overlays use the theme of their lesson', checkTheme],
  ['the student leaves the lesson with the theme', leaveByPage],
];

const OVERLAY_PAGE = '/common-ui.html';
/** When each overlay is photographed, from its first frame on. */
const PHOTO_DELAYS_MS: Partial<Record<OverlayName, number>> = {
  答对了: 2500,
  答错了: 1800,
  参与了: 2200,
  说得好: 1500,
  旧版答对: 800,
  老师点赞: 2000,
  旧版表扬: 800,
  比心: 800,
  敲黑板: 1500,
  放大招: 1800,
  互动提醒: 2200,
  截图: 500,
};
const CLOSE_LIMIT_MS = 20_000;

let liveRoomId = '';
const getClassRoom = () => classServer.getRoom(liveRoomId);
const showOverlay = (name: OverlayName) =>
  getClassRoom().send({ sig_no: SIGNAL.overlay, data: overlaySignals[name] });

async function findOverlays({ client }: Context) {
  const views = (await client.listWindows()).flatMap(window => window.views);
  // A hidden view is one that is kept ready for the next overlay.
  return views.filter(({ url, isVisible }) => isVisible && url.includes(OVERLAY_PAGE));
}
const untilGone = (context: Context) =>
  waitFor('the free lesson', CLOSE_LIMIT_MS, async () =>
    (await findOverlays(context)).every(({ bounds }) => bounds.width === 0),
  );

/** Waits for an overlay with a size: the board of the groups keeps its view, without a size, while it isn't shown. */
async function findOpenedOverlay(context: Context): Promise<number> {
  const { id } = await waitFor('an overlay', 15_000, async () =>
    (await findOverlays(context)).find(({ bounds, isLoading }) => bounds.width > 0 && !isLoading),
  );
  return id;
}

async function findDrawnOverlay(context: Context): Promise<number> {
  const id = await findOpenedOverlay(context);
  await context.client.until(id, `document.querySelector('svg, section, img') !== null`);
  return id;
}

async function joinClass(context: Context, theme = '') {
  const { client } = context;
  await enterClass(context, 'live', theme);
  const { id, url } = await client.findPage(CLASSROOM, 30_000);
  liveRoomId = new URL(url).searchParams.get('liveRoomId')!;
  await client.until(id, `document.body.innerText.includes('林老师')`);
  await waitFor('the line to the class', 15_000, async () => classServer.state.students > 0);
  getClassRoom().stop();
}

async function watchOverlays(context: Context) {
  const { client, photograph } = context;
  const { id } = await client.findPage(CLASSROOM);
  for (const [name, photoDelayMs] of Object.entries(PHOTO_DELAYS_MS)) {
    showOverlay(name as OverlayName);
    await findDrawnOverlay(context);
    await delay(photoDelayMs);
    await photograph(`overlay-${name}`);
    if (name === '老师点赞') await clickLesson(context);
    await client.run(id, `EV2Client.invokeEmitOn.emit('closeAllUiBv')`);
    await untilGone(context);
  }
  // All of them at the same time: each has to end by itself.
  for (const name of Object.keys(PHOTO_DELAYS_MS)) showOverlay(name as OverlayName);
  showOverlay('得到称号');
  await findDrawnOverlay(context);
  await untilGone(context);
}

/** Clicks the page through an overlay without buttons, at a place that no question of the lesson covers. */
async function clickLesson({ client }: Context) {
  const { id } = await client.findPage(CLASSROOM);
  await client.run(
    id,
    `addEventListener('click', () => { document.title = 'clicked'; }, { once: true }); true`,
  );
  await client.click(id, 'header strong');
  await client.until(id, `document.title === 'clicked'`);
}

async function followEnergy(context: Context) {
  const { client, photograph } = context;
  showOverlay('能量比赛');
  const id = await findDrawnOverlay(context);
  await photograph('energy-contest');
  await client.click(id, '.tab');
  const readWidth = async () => (await findOverlays(context))[0]!.bounds.width;
  await waitFor('the folded board', 5000, async () => (await readWidth()) === 25);
  await photograph('energy-folded');
  showOverlay('能量结果');
  await client.until(id, `document.querySelector('.badge') !== null`);
  await delay(2500);
  await photograph('energy-result');
  await untilGone(context);
}

/** Overlays get the colours of the lesson's theme, and its animations, whose pictures lie on the disk. */
async function checkTheme(context: Context) {
  const { client, photograph } = context;
  await joinClass(context, 'ocean');
  showOverlay('答对了');
  const id = await findDrawnOverlay(context);
  const isFromDiskCode = `picture.href.baseVal.startsWith('file:') && picture.getBoundingClientRect().width > 0`;
  await client.until(id, `[...document.querySelectorAll('.up image')].some(picture => ${isFromDiskCode})`);
  await delay(2000);
  await photograph('themed-feedback');
  await untilGone(context);
  showOverlay('错题提醒');
  const tipPageId = await findDrawnOverlay(context);
  await client.until(
    tipPageId,
    `[...document.querySelectorAll('.bird image')].some(picture => ${isFromDiskCode})`,
  );
  await untilGone(context);
  showOverlay('帮助中心');
  const helpPageId = await findDrawnOverlay(context);
  const colourCode = `getComputedStyle(document.querySelector('p button')).backgroundColor`;
  assert.equal(await client.run(helpPageId, colourCode), 'rgb(47, 143, 201)');
  await client.click(helpPageId, '.cross');
  await untilGone(context);
}

async function photographDrawing(context: Context) {
  const { client, photograph } = context;
  const previousPhotoCount = photos.length;
  showOverlay('拍照上传');
  const id = await findOpenedOverlay(context);
  await client.until(id, `document.querySelector('video')?.videoWidth > 0`);
  await photograph('camera');
  await client.click(id, '.primary');
  await client.click(id, '.again');
  await delay(1100);
  await client.click(id, '.primary');
  await client.until(id, `document.querySelector('.again') !== null`);
  await photograph('camera-picture');
  await client.click(id, '.primary');
  await untilGone(context);
  assert.equal(photos.length, previousPhotoCount + 1);

  // The overlay must release the camera, too, when the lesson closes it.
  const roomPage = await client.findPage(CLASSROOM);
  const listenScript = `EV2Client.invokeEmitOn.on('cameraRelease', () => { document.title = 'released'; }); true`;
  await client.run(roomPage.id, listenScript);
  showOverlay('拍照上传');
  await client.until(await findOpenedOverlay(context), `document.querySelector('video')?.videoWidth > 0`);
  await client.run(roomPage.id, `EV2Client.invokeEmitOn.emit('closeAllUiBv')`);
  await client.until(roomPage.id, `document.title === 'released'`);
  await untilGone(context);
}

async function askForHelp(context: Context) {
  const { client, photograph } = context;
  const roomPage = await client.findPage(CLASSROOM);
  await client.click(roomPage.id, '.help');
  const id = await findDrawnOverlay(context);
  await photograph('help-centre');
  await client.click(id, 'p:nth-of-type(2) button');
  await untilGone(context);
}

/** Opens overlays with unknown kinds, markup, missing data and missing pictures, and lets the page of one die. */
async function openNonsense(context: Context) {
  const nonsense = [
    { open: 'singlePraise', record: { data: { type: 9, content: '<img src=x onerror=alert(1)>' } } },
    { open: 'singlePraise', record: {} },
    { open: 'enhancedFeedback', record: {} },
    { open: 'enhancedFeedback', record: { type: 99, creditClerk: {}, labelInfo: 7 } },
    { open: 'resultFeedback', record: { type: 'x', appConfig: 3 } },
    { open: 'screenShotAnimation', record: {} },
  ];
  for (const data of nonsense) getClassRoom().send({ sig_no: SIGNAL.overlay, data });
  await findOpenedOverlay(context);
  await untilGone(context);
  showOverlay('帮助中心');
  await context.client.crash(await findDrawnOverlay(context));
  await untilGone(context);
}
