/** The student sees a downloaded lesson. Begins and ends with the offline home page's list of lessons. */
import { strict as assert } from 'node:assert';
import { readdirSync } from 'node:fs';
import { waitFor } from '../../driver/client';
import { noteEntry, untilEntryAllowed, untilHome } from './classrooms';
import { type Context, OFFLINE_HOME, type Step } from './context';

export const offlineRoomSteps: Step[] = [
  ['a downloaded lesson plays offline, with pause, seek, speed', playLesson],
  ['the offline room has full screen, screenshots and help', useRoom],
  ['a lesson plays on when the student decides to stay', stayInRoom],
  ['a lesson resumes where the student left off, even after a crash', resumeLesson],
];

const ROOM_PAGE = '/mix-room-local/room.html';
const COURSEWARE_SELECTOR = '#lbp-player';
const IS_PLAYING_CODE = `document.querySelector('.zone [aria-label=暂停]') && !document.querySelector('.state')`;
/** Seconds, as the student reads them. */
const PLAYED_SECONDS_CODE = `(([minutes, seconds]) => minutes * 60 + +seconds)(
  document.querySelector('.time').textContent.split(' / ')[0].split(':'))`;

async function enterRoom({ client }: Context): Promise<number> {
  const home = await client.findPage(OFFLINE_HOME);
  // When a room's page dies, the home page dies with it. It has begun anew, so its list has to be opened again.
  if (!(await client.run(home.id, `document.querySelector('.go-play') !== null`))) {
    await client.click(home.id, '.cached');
    await client.click(home.id, '[role=tab]:nth-of-type(2)');
  }
  await client.until(home.id, `document.querySelector('.go-play') !== null`);
  await untilEntryAllowed();
  await client.click(home.id, '.go-play');
  noteEntry();
  const { id } = await client.findPage(ROOM_PAGE);
  await client.until(id, IS_PLAYING_CODE);
  // The splash that covered the room while it opened takes clicks for a moment longer.
  await waitFor('the room alone', 10_000, async () =>
    (await client.listWindows()).every(({ views }) => views.length === 0),
  );
  return id;
}

/** The room's controls disappear by themselves; a click on the courseware brings them back. */
async function clickControl({ client }: Context, roomPageId: number, selector: string): Promise<void> {
  await client.click(roomPageId, COURSEWARE_SELECTOR);
  await client.click(roomPageId, `.zone ${selector}`);
}

async function playLesson(context: Context) {
  const { client, photograph } = context;
  const id = await enterRoom(context);
  const readSecond = () => client.run(id, PLAYED_SECONDS_CODE) as Promise<number>;
  await client.until(
    id,
    `document.querySelector('${COURSEWARE_SELECTOR} video') && ${PLAYED_SECONDS_CODE} > 0`,
  );
  await photograph('offline-room');
  await clickControl(context, id, '[aria-label=暂停]');
  await client.until(id, `document.querySelector('.zone [aria-label=播放]') !== null`);
  const pausedSecond = await readSecond();
  await new Promise(resolve => setTimeout(resolve, 1500));
  assert.equal(await readSecond(), pausedSecond, 'a paused lesson stands still');
  await clickControl(context, id, 'progress');
  await client.until(id, `${IS_PLAYING_CODE} && ${PLAYED_SECONDS_CODE} >= 39 && ${PLAYED_SECONDS_CODE} < 50`);
  await clickControl(context, id, '.speed button');
  // A touch ends with "pointerleave" before its click, so a menu that closes on that event can't be used by finger.
  await client.tap(id, '.speed li:first-of-type button');
  await client.until(id, `document.querySelector('.speed').innerText === '2.0x'`);
  const [startTime, startSecond] = [Date.now(), await readSecond()];
  await client.until(id, `${PLAYED_SECONDS_CODE} >= ${startSecond + 8}`);
  assert(Date.now() - startTime < 7500, 'it plays twice as fast');
  await client.click(id, COURSEWARE_SELECTOR);
  await client.until(id, `document.querySelector('.panel.shown')?.getAnimations().length === 0`);
  await photograph('offline-room-controls');
}

async function useRoom(context: Context) {
  const { client, photograph, homeFolder } = context;
  const { id } = await client.findPage(ROOM_PAGE);
  await clickControl(context, id, '[aria-label=全屏]');
  await client.until(id, `document.querySelector('.rightSide').getAnimations().length === 0`);
  await photograph('offline-room-full');
  await clickControl(context, id, '[aria-label=退出全屏]');
  await client.click(id, '#headerId [aria-label=截屏]');
  await client.until(id, `document.body.innerText.includes('截图已保存')`);
  const pictures = readdirSync(homeFolder, { recursive: true }).filter(path =>
    /笔记截屏.+\.png$/.test(String(path)),
  );
  assert.equal(pictures.length, 1);
  await client.click(id, '#headerId [aria-label=护眼模式]');
  await client.until(id, `document.getElementById('eyeProtection')?.className === 'eye-open'`);
  await client.click(id, '#headerId [aria-label=帮助中心]');
  await photograph('offline-room-help');
  await client.click(id, '[role=dialog] p button');
  await client.until(id, `document.querySelector('.state') !== null`);
  await client.until(id, IS_PLAYING_CODE);
  return String(pictures[0]);
}

async function stayInRoom(context: Context) {
  const { client } = context;
  const { id } = await client.findPage(ROOM_PAGE);
  // Jumps to the middle, because a lesson that has reached its end stands still.
  await clickControl(context, id, 'progress');
  await client.close(id);
  // As on a display, where the browser asks the page first.
  await client.run(id, `dispatchEvent(new Event('beforeunload'))`);
  await client.click(id, '[role=dialog] .confirm');
  const second = await client.run(id, PLAYED_SECONDS_CODE);
  await client.until(id, `${PLAYED_SECONDS_CODE} > ${second}`);
}

async function resumeLesson(context: Context) {
  const { client } = context;
  const waysToLeave: Record<string, (roomPageId: number) => Promise<void>> = {
    'a lost page': roomPageId => client.crash(roomPageId),
    'the cross': async roomPageId => {
      await client.close(roomPageId);
      await client.click(roomPageId, '[role=dialog] .close');
    },
    'the button': async roomPageId => {
      await client.click(roomPageId, '[aria-label=退出教室]');
      await client.click(roomPageId, '[role=dialog] .close');
    },
  };
  let roomPageId = (await client.findPage(ROOM_PAGE)).id;
  // Jumps to the middle: a lesson that reaches its end would start from the beginning when the student comes back.
  await clickControl(context, roomPageId, 'progress');
  await clickControl(context, roomPageId, '.speed button');
  await client.click(roomPageId, '.speed li:last-of-type button');
  const results: string[] = [];
  for (const [way, leave] of Object.entries(waysToLeave)) {
    const second = Number(await client.run(roomPageId, PLAYED_SECONDS_CODE));
    await leave(roomPageId);
    await untilHome(context, OFFLINE_HOME);
    roomPageId = await enterRoom(context);
    const resumedSecond = Number(
      await client.until(roomPageId, `${PLAYED_SECONDS_CODE} > 0 && ${PLAYED_SECONDS_CODE}`),
    );
    assert(
      resumedSecond >= second && resumedSecond <= second + 3,
      `${way}: from ${second} to ${resumedSecond}`,
    );
    results.push(`${way}: ${second}, ${resumedSecond}`);
  }
  await waysToLeave['the cross']!(roomPageId);
  await untilHome(context, OFFLINE_HOME);
  return results.join('; ');
}
