/** Into each kind of classroom and out of it again. These steps begin on the home page and end there. */
import { strict as assert } from 'node:assert';
import { setTimeout as delay } from 'node:timers/promises';
import { waitFor } from '../../driver/client';
import { nextRoom } from '../../service/class/lessons';
import { roomPages } from '../../service/peers/room';
import { CLASSROOM, FILLS_WINDOW, HOME_PAGE, type Road, requested, type Step } from './road';
import { changeNetwork, loseLine, oneLine, openClass } from './signals';

export const classroomSteps: Step[] = [
  ['the student enters a live class', enterLiveClass],
  ['the teacher is heard, also after the line was cut', loseLine],
  ['he takes another Wi-Fi, and hears the teacher again', changeNetwork],
  ['the lesson goes on in another room: he is led there', followToNextRoom],
  ['a room whose page is lost is there again by itself', loseRoomPage],
  ['he says that he leaves, and is home', leaveByPage],
  ['he enters an AI class; the cross of its window asks him first, as its button does', enterAiClass],
  ['he enters an older classroom and leaves it', enterOlderClass],
  ['a room that does not open says so and lets him go', findRoomClosed],
  ['a classroom that fails behind its entrance opens at the next try', openClassAgain],
  ['a room that is drawn late takes that back', findRoomLate],
];

/** The client takes one request to enter in five seconds. */
const BETWEEN_ENTRIES = 5200;

let lastEntry = Number.NEGATIVE_INFINITY;

/** For steps that enter rooms of other kinds. */
export function noteEntry(): void {
  lastEntry = Date.now();
}

/** The client lets the next one in. */
export const entryAllowed = (): Promise<void> => delay(lastEntry + BETWEEN_ENTRIES - Date.now());

export async function enter({ client }: Road, kind: string, theme = ''): Promise<void> {
  await entryAllowed();
  const { id } = await client.page(HOME_PAGE);
  // That of the last lesson may still say that he is on his way.
  const button = `document.querySelector('li.open[data-kind=${kind}][data-theme="${theme}"] .button')`;
  await client.until(id, `${button}?.disabled === false`);
  await client.run(id, `${button}.click()`);
  lastEntry = Date.now();
}

export async function isHome({ client }: Road, address = HOME_PAGE): Promise<void> {
  await waitFor('the home page alone', 10_000, async () => {
    const [home, ...others] = await client.windows();
    const isAlone = others.length === 0 && home?.isVisible && home.url.includes(address);
    // A window that comes back takes its size later, and until then a click hits something else.
    return isAlone && client.run(home.id, FILLS_WINDOW).catch(() => false);
  });
}

/** The window may still be on its way to the size of the screen. */
export async function fillsWindow({ client }: Road, room: number): Promise<void> {
  const window = (await client.windows()).find(({ views }) => views.some(view => view.id === room))!;
  const sizeOf = (page: number) => client.run(page, `innerWidth + ' × ' + innerHeight`);
  await waitFor('a classroom that fills its window', 5000, async () => {
    const [size, whole] = await Promise.all([sizeOf(room), sizeOf(window.id)]);
    return size === whole;
  });
}

async function enterLiveClass(road: Road) {
  const { client, photograph } = road;
  await enter(road, 'live');
  const { id } = await client.page(CLASSROOM);
  await client.until(id, `document.body.innerText.includes('林老师')`);
  await fillsWindow(road, id);
  await photograph('live-class');
}

/** The home page stays out of sight: nobody has left. */
async function followToNextRoom(road: Road) {
  const { client, photograph, service } = road;
  await entryAllowed();
  const { id, room } = await openClass(road);
  await oneLine();
  room.send(nextRoom(service.origin));
  const asked = Date.now();
  const next = await waitFor('the other room', 30_000, async () => {
    const windows = await client.windows();
    assert(!windows.some(({ url, isVisible }) => isVisible && url.includes(HOME_PAGE)));
    const pages = windows.flatMap(({ views }) => views);
    return pages.find(page => page.url.includes(CLASSROOM) && page.id !== id && !page.isLoading);
  });
  await client.until(next.id, `document.body.innerText.includes('何老师')`);
  await photograph('next-room');
  lastEntry = Date.now();
  return `after ${lastEntry - asked} ms`;
}

async function loseRoomPage({ client }: Road) {
  await entryAllowed();
  const { id } = await client.page(CLASSROOM);
  await client.crash(id);
  await waitFor('the classroom once more', 20_000, async () => {
    const page = await client.page(CLASSROOM);
    return page.id !== id;
  });
  lastEntry = Date.now();
}

export async function leaveByPage(road: Road) {
  const { client, photograph } = road;
  const { id } = await client.page(CLASSROOM);
  // Courseware that comes up at this moment may take a click away.
  await waitFor('the question whether he leaves', 15_000, async () => {
    await client.click(id, 'header .leave');
    return client.run(id, `document.querySelector('.question .leave') !== null`);
  });
  await photograph('leaving');
  await waitFor('his leave', 15_000, async () => {
    const isAsked = await client
      .run(id, `document.querySelector('.question .leave') !== null`)
      .catch(() => false);
    if (!isAsked) return true;
    // The room may go while it is looked at.
    await Promise.race([client.click(id, '.question .leave').catch(() => {}), delay(2000)]);
    await delay(1000);
    return false;
  });
  await isHome(road);
  await photograph('home-after-class');
}

async function enterAiClass(road: Road) {
  const { client, photograph } = road;
  await enter(road, 'ai');
  const { id } = await client.page(CLASSROOM);
  await client.until(id, `document.querySelector('.player') !== null`);
  await photograph('ai-class');
  const [room] = (await client.windows()).filter(({ views }) => views.some(view => view.id === id));
  await client.close(room!.id);
  await client.click(id, '.question .button');
  await client.until(id, `document.querySelector('.question') === null`);
  await leaveByWindow(road, room!.id);
}

/** Who is asked whether he means it, and closes the window again, does. */
export async function leaveByWindow(road: Road, window: number): Promise<void> {
  const { client } = road;
  await waitFor('his leave', 10_000, async () => {
    const isOpen = (await client.windows()).some(({ id }) => id === window);
    if (isOpen) await client.close(window);
    return !isOpen;
  });
  await isHome(road);
}

async function enterOlderClass(road: Road) {
  const { client, photograph, service } = road;
  await enter(road, 'web');
  const { id } = await client.page('/student/room/older');
  await client.until(id, `document.body.innerText.includes('何老师')`);
  await photograph('older-class');
  const { headers } = await requested(service, '/student/room/older');
  assert.equal(headers.pragma, 'no-cache', 'no room of yesterday');
  await client.click(id, 'header .leave');
  await client.click(id, '.question .leave');
  await isHome(road);
}

async function findRoomClosed(road: Road) {
  const { client, photograph } = road;
  for (const kind of ['web', 'live']) {
    roomPages.fault = 'down';
    await enter(road, kind);
    const { id } = await client.page('ui_dialog_default');
    await client.until(id, `document.body.innerText.includes('教室还没有打开')`);
    await photograph(`${kind}-room-closed`);
    roomPages.fault = undefined;
    await client.click(id, '.close');
    await isHome(road);
  }
}

async function openClassAgain(road: Road) {
  const { client, photograph } = road;
  await enter(road, 'live');
  const entrance = await client.page('/student/room/enter');
  await client.until(entrance.id, `document.body.innerText !== ''`);
  roomPages.fault = 'down';
  const { id } = await client.page('ui_dialog_default');
  await client.until(id, `document.body.innerText.includes('教室还没有打开')`);
  await photograph('class-closed');
  roomPages.fault = undefined;
  await client.click(id, '.confirm');
  const room = await client.page(CLASSROOM);
  await client.until(room.id, `document.body.innerText.includes('林老师')`);
  await reloadWithoutNetwork(road, room.id);
  await leaveByPage(road);
}

/** The engine's page for a failed load is no classroom, although it shows something. */
async function reloadWithoutNetwork({ client, service }: Road, room: number) {
  // By then the client has seen that the room is drawn.
  await delay(4000);
  service.setReachable(false);
  await client.run(room, 'location.reload()');
  const { id } = await client.page('ui_dialog_default');
  await client.until(id, `document.body.innerText.includes('教室还没有打开')`);
  service.setReachable(true);
  await client.click(id, '.confirm');
  await client.until(room, `document.body.innerText.includes('林老师')`);
}

async function findRoomLate(road: Road) {
  const { client } = road;
  roomPages.fault = 'late';
  await enter(road, 'live');
  const dialog = await client.page('ui_dialog_default');
  await client.until(dialog.id, `document.body.innerText.includes('教室还没有打开')`);
  const views = async () => (await client.windows()).flatMap(window => window.views);
  await waitFor('the room alone', 15_000, async () => !(await views()).some(({ id }) => id === dialog.id));
  roomPages.fault = undefined;
  const [room] = (await client.windows()).filter(({ url }) => !url.includes(HOME_PAGE));
  await leaveByWindow(road, room!.id);
}
