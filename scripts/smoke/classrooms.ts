/** The student enters and leaves each kind of classroom. These steps begin on the home page and end there. */
import { strict as assert } from 'node:assert';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { waitFor } from '../../driver/client';
import { createNextRoomSignal } from '../../service/class/lessons';
import { roomPages } from '../../service/peers/room';
import {
  CLASSROOM,
  type Context,
  dataFolderOf,
  FILLS_WINDOW_CODE,
  HOME_PAGE,
  type Step,
  waitForRequest,
} from './context';
import { watchTeacher } from './live-teacher';
import { changeNetwork, cutConnection, findClass, untilConnectedOnce } from './signals';

export const classroomSteps: Step[] = [
  ['the student enters a live class', enterLiveClass],
  ["courseware on the disk opens in the room's page", openLocalCourseware],
  ['the teacher is seen and heard live, goes, and comes back', watchTeacher],
  ["the teacher's messages arrive, even after a disconnection", cutConnection],
  ["the teacher's messages arrive, even in another network", changeNetwork],
  ['the lesson moves to another room, and the client follows', followToNextRoom],
  ['the page of the room crashes, and opens again by itself', crashRoomPage],
  ['the student leaves the live class', leaveByPage],
  ['closing the window of an AI class asks the student first', enterAiClass],
  ['the student enters an older classroom and leaves it', enterOlderClass],
  ['a room that fails to open says so, with a way home', findRoomClosed],
  ['a classroom that fails after its entrance opens at a retry', openClassAgain],
  ['a room that opens late removes the message of its failure', findRoomLate],
];

/** The client holds back a request that comes within five seconds of the last one. */
const BETWEEN_ENTRIES_MS = 5200;

let lastEntryTime = Number.NEGATIVE_INFINITY;

/** Notes that a room is entered now, for steps that enter rooms without `enterClass`. */
export function noteEntry(): void {
  lastEntryTime = Date.now();
}

/** Resolves when the client takes the next request to enter. */
export const untilEntryAllowed = (): Promise<void> => delay(lastEntryTime + BETWEEN_ENTRIES_MS - Date.now());

export async function enterClass({ client }: Context, kind: string, theme = ''): Promise<void> {
  await untilEntryAllowed();
  const { id } = await client.findPage(HOME_PAGE);
  // The button may still be disabled from the last time that this lesson was entered.
  const buttonCode = `document.querySelector('li.open[data-kind=${kind}][data-theme="${theme}"] .button')`;
  await client.until(id, `${buttonCode}?.disabled === false`);
  await client.run(id, `${buttonCode}.click()`);
  lastEntryTime = Date.now();
}

export async function untilHome({ client }: Context, address = HOME_PAGE): Promise<void> {
  await waitFor('the home page alone', 10_000, async () => {
    const [home, ...others] = await client.listWindows();
    const isAlone = others.length === 0 && home?.isVisible && home.url.includes(address);
    // A window that is shown again gets its full size a little later. Until then a click could hit the wrong element.
    return isAlone && client.run(home.id, FILLS_WINDOW_CODE).catch(() => false);
  });
}

/** Waits until the room fills its window, which may still be growing to the size of the screen. */
export async function untilWindowFilled({ client }: Context, roomPageId: number): Promise<void> {
  const roomWindow = (await client.listWindows()).find(({ views }) =>
    views.some(view => view.id === roomPageId),
  )!;
  const readSize = (pageId: number) => client.run(pageId, `innerWidth + ' × ' + innerHeight`);
  await waitFor('a classroom that fills its window', 5000, async () => {
    const [roomSize, windowSize] = await Promise.all([readSize(roomPageId), readSize(roomWindow.id)]);
    return roomSize === windowSize;
  });
}

async function enterLiveClass(context: Context) {
  const { client, photograph } = context;
  await enterClass(context, 'live');
  const { id } = await client.findPage(CLASSROOM);
  await client.until(id, `document.body.innerText.includes('林老师')`);
  await untilWindowFilled(context, id);
  await photograph('live-class');
}

/** The client answers this address itself, whatever its host. The service must still know the student. */
async function openLocalCourseware(context: Context) {
  const { client, service } = context;
  const folder = join(dataFolderOf(context), 'Temp/Courseware/app/whoami');
  await mkdir(folder, { recursive: true });
  await writeFile(
    join(folder, 'index.html'),
    `<script>fetch('${service.origin}/student/api/me', { credentials: 'include' })
      .then(answer => answer.json())
      .then(({ data }) => parent.postMessage({ student: data?.name ?? 'nobody' }, '*'))</script>`,
    { mode: 0o600 },
  );
  const { id } = await client.findPage(CLASSROOM);
  const src = 'https://courseware.velmora.example/courseware_local_app/whoami/index.html';
  await client.run(
    id,
    `addEventListener('message', ({ data }) => (globalThis.student ??= data.student));
    document.body.append(Object.assign(document.createElement('iframe'), { src: '${src}' }))`,
  );
  assert.equal(await client.until(id, 'globalThis.student'), '子涵');
}

/** The home page must not come into sight meanwhile, because the student hasn't left. */
async function followToNextRoom(context: Context) {
  const { client, photograph, service } = context;
  await untilEntryAllowed();
  const { id, room } = await findClass(context);
  await untilConnectedOnce();
  room.send(createNextRoomSignal(service.origin));
  const startTime = Date.now();
  const nextPage = await waitFor('the other room', 30_000, async () => {
    const windows = await client.listWindows();
    assert(!windows.some(({ url, isVisible }) => isVisible && url.includes(HOME_PAGE)));
    const pages = windows.flatMap(({ views }) => views);
    return pages.find(page => page.url.includes(CLASSROOM) && page.id !== id && !page.isLoading);
  });
  await client.until(nextPage.id, `document.body.innerText.includes('何老师')`);
  await photograph('next-room');
  lastEntryTime = Date.now();
  return `after ${lastEntryTime - startTime} ms`;
}

async function crashRoomPage({ client }: Context) {
  await untilEntryAllowed();
  const { id } = await client.findPage(CLASSROOM);
  await client.crash(id);
  await waitFor('the classroom once more', 20_000, async () => {
    const page = await client.findPage(CLASSROOM);
    return page.id !== id;
  });
  lastEntryTime = Date.now();
}

export async function leaveByPage(context: Context) {
  const { client, photograph } = context;
  const { id } = await client.findPage(CLASSROOM);
  // Clicks until the question appears: courseware that opens at this moment may catch the click instead.
  await waitFor('the question whether to leave', 15_000, async () => {
    await client.click(id, 'header .leave');
    return client.run(id, `document.querySelector('.question .leave') !== null`);
  });
  await photograph('leaving');
  await waitFor('the room to close', 15_000, async () => {
    const isAsked = await client
      .run(id, `document.querySelector('.question .leave') !== null`)
      .catch(() => false);
    if (!isAsked) return true;
    // The room may close during the click.
    await Promise.race([client.click(id, '.question .leave').catch(() => {}), delay(2000)]);
    await delay(1000);
    return false;
  });
  await untilHome(context);
  await photograph('home-after-class');
}

async function enterAiClass(context: Context) {
  const { client, photograph } = context;
  await enterClass(context, 'ai');
  const { id } = await client.findPage(CLASSROOM);
  await client.until(id, `document.querySelector('.player') !== null`);
  await photograph('ai-class');
  const [roomWindow] = (await client.listWindows()).filter(({ views }) => views.some(view => view.id === id));
  await client.close(roomWindow!.id);
  await client.click(id, '.question .button');
  await client.until(id, `document.querySelector('.question') === null`);
  await leaveByWindow(context, roomWindow!.id);
}

/** Closes the window until it is gone. The first time the page asks whether the student wants to leave. */
export async function leaveByWindow(context: Context, windowId: number): Promise<void> {
  const { client } = context;
  await waitFor('the room to close', 10_000, async () => {
    const isOpen = (await client.listWindows()).some(({ id }) => id === windowId);
    if (isOpen) await client.close(windowId);
    return !isOpen;
  });
  await untilHome(context);
}

async function enterOlderClass(context: Context) {
  const { client, photograph, service } = context;
  await enterClass(context, 'web');
  const { id } = await client.findPage('/student/mix-room-live/older');
  await client.until(id, `document.body.innerText.includes('何老师')`);
  await photograph('older-class');
  const { headers } = await waitForRequest(service, '/student/mix-room-live/older');
  assert.equal(headers.pragma, 'no-cache', 'no room of yesterday');
  await client.click(id, 'header .leave');
  await client.click(id, '.question .leave');
  await untilHome(context);
}

async function findRoomClosed(context: Context) {
  const { client, photograph } = context;
  for (const kind of ['web', 'live']) {
    roomPages.fault = 'down';
    await enterClass(context, kind);
    const { id } = await client.findPage('ui_dialog_default');
    await client.until(id, `document.body.innerText.includes('教室还没有打开')`);
    await photograph(`${kind}-room-closed`);
    roomPages.fault = undefined;
    await client.click(id, '.close');
    await untilHome(context);
  }
}

async function openClassAgain(context: Context) {
  const { client, photograph } = context;
  roomPages.fault = 'shut';
  await enterClass(context, 'live');
  const { id } = await client.findPage('ui_dialog_default');
  await client.until(id, `document.body.innerText.includes('教室还没有打开')`);
  await photograph('class-closed');
  roomPages.fault = undefined;
  await client.click(id, '.confirm');
  const roomPage = await client.findPage(CLASSROOM);
  await client.until(roomPage.id, `document.body.innerText.includes('林老师')`);
  await reloadWithoutNetwork(context, roomPage.id);
  await leaveByPage(context);
}

/** The client must not take the browser's page for a failed load for the classroom, although it shows something. */
async function reloadWithoutNetwork({ client, service }: Context, roomPageId: number) {
  // Gives the client time to notice that the room is drawn.
  await delay(4000);
  service.setReachable(false);
  await client.run(roomPageId, 'location.reload()');
  const { id } = await client.findPage('ui_dialog_default');
  await client.until(id, `document.body.innerText.includes('教室还没有打开')`);
  service.setReachable(true);
  await client.click(id, '.confirm');
  await client.until(roomPageId, `document.body.innerText.includes('林老师')`);
}

async function findRoomLate(context: Context) {
  const { client } = context;
  roomPages.fault = 'late';
  await enterClass(context, 'live');
  const dialog = await client.findPage('ui_dialog_default');
  await client.until(dialog.id, `document.body.innerText.includes('教室还没有打开')`);
  const listViews = async () => (await client.listWindows()).flatMap(window => window.views);
  await waitFor(
    'the room alone',
    15_000,
    async () => !(await listViews()).some(({ id }) => id === dialog.id),
  );
  roomPages.fault = undefined;
  const [roomWindow] = (await client.listWindows()).filter(({ url }) => !url.includes(HOME_PAGE));
  await leaveByWindow(context, roomWindow!.id);
}
