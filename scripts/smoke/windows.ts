/** Views, dialogs, courseware and the client's own pages. These steps begin in front of the home page and end there. */
import { strict as assert } from 'node:assert';
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { setHomePageHeld } from '../../service/peers/home';
import { renderProtocol } from '../../src/config/pages';
import { type Color, colorAt } from '../../test/support/pixels';
import type { Context, Step } from './context';

export const windowSteps: Step[] = [
  ['a classroom window opens in place of the home window', openRoom],
  ['three views are stacked, and the top one is transparent', stackViews],
  ['views are raised, lowered, hidden and ended by name', moveViews],
  ['a dialog and a toast stay above a new view', showOverlays],
  ['the classroom closes', closeRoom],
  ['courseware opens, changes and closes by signals', runCourseware],
  ['each error page shows', showErrorPages],
];

const VIEW_PATH = fileURLToPath(new URL('../../driver/view.html', import.meta.url));
const COURSE_FOLDER = fileURLToPath(new URL('../../service/peers/courseware', import.meta.url));

const GREEN: Color = [0x24, 0x5c, 0x4a];
const BLUE: Color = [0x2f, 0x6f, 0x9f];
const ORANGE: Color = [0xd9, 0x66, 0x3f];
const toCss = (color: Color) => `rgb(${color})`;

async function openRoom({ client }: Context) {
  await client.scene('openRoom', VIEW_PATH, { text: '', color: toCss(GREEN) });
}

/** Opens three views which all cover the point whose colour `checkColor` checks. */
async function stackViews(context: Context) {
  const { client } = context;
  const openView = (name: string, x: number, y: number, color?: Color) =>
    client.scene('createView', {
      name,
      url: VIEW_PATH,
      urlSearch: { query: { text: name, color: color && toCss(color) } },
      bounding: { x, y, width: 560, height: 420 },
    });
  await openView('板书', 60, 60, BLUE);
  await openView('课件', 300, 160, ORANGE);
  await openView('批注', 180, 40);
  await checkColor(context, 'views', ORANGE);
}

async function moveViews(context: Context) {
  const { client } = context;
  await client.scene('raiseView', '板书');
  await checkColor(context, 'view-raised', BLUE);
  await client.scene('lowerView', '板书');
  await checkColor(context, 'view-lowered', ORANGE);
  await client.scene('hideView', { name: '课件' });
  await checkColor(context, 'view-hidden', BLUE);
  await client.scene('destroyView', { name: '板书' });
  await checkColor(context, 'view-ended', GREEN);
}

async function checkColor({ photograph }: Context, stage: string, color: Color) {
  const [picturePath] = await photograph(stage);
  assert.deepEqual(colorAt(await readFile(picturePath!), 500, 180), color, picturePath);
}

async function showOverlays({ client, photograph }: Context) {
  const dialogId = await client.scene('dialog', {
    title: '确定要离开教室吗？',
    msg: `老师还在讲课，<b>离开后</b>可以从首页再次进入。<img hidden src="" onerror="hasRun = true">`,
    confirmBtn: { text: '继续上课' },
    closeBtn: { text: '离开' },
  });
  await client.scene('toast', { msg: '网络有点慢', duration: 60_000, position: { top: '15%' } });
  await client.scene('createView', {
    name: '新课件',
    url: VIEW_PATH,
    urlSearch: { query: { text: '新课件', color: toCss(ORANGE) } },
    bounding: { x: 0, y: 0, width: 1070, height: 680 },
  });
  const roomWindow = (await client.listWindows()).find(({ isVisible }) => isVisible);
  const layers = roomWindow!.views.map(({ url }) => /(view|dialog_default|toast)/.exec(url)?.[0]);
  assert.deepEqual(layers.slice(-3), ['view', 'dialog_default', 'toast']);
  await client.until(dialogId!, `document.activeElement.textContent === '继续上课'`);
  // A script in the dialog's text, which a page has written, must not run in the client's page.
  assert.equal(
    await client.run(dialogId!, `document.querySelector('b').innerText + typeof hasRun`),
    '离开后undefined',
  );
  await photograph('dialog-and-toast');
  await client.scene('closeDialog', dialogId!);
}

async function closeRoom({ client }: Context) {
  await client.scene('closeRoom');
  const visibleWindows = (await client.listWindows()).filter(({ isVisible }) => isVisible);
  assert.deepEqual(
    visibleWindows.map(({ views }) => views),
    [[]],
  );
}

async function runCourseware({ client, photograph }: Context) {
  await client.scene('registerCourse', { containerName: '分数', sourceType: 81, rootPath: COURSE_FOLDER });
  await client.scene('signal', [
    { sig_no: 24001, data: {} },
    { sig_no: 24002, data: { question: 1 } },
    { sig_no: 24005, data: { text: '再想一想' } },
  ]);
  const { id } = await client.findPage('/courseware/index.html');
  await client.until(id, `/3\\/4.*再想一想/s.test(document.body.innerText)`);
  await photograph('courseware');
  await client.scene('signal', [{ sig_no: 24004 }]);
  const windows = await client.listWindows();
  assert.deepEqual(
    windows.flatMap(({ views }) => views),
    [],
  );
}

async function showErrorPages({ client, photograph }: Context) {
  const home = await client.findPage('/student/home');
  // The home page is held back, because the client would go back to it from some of these pages by itself.
  setHomePageHeld(true);
  for (const name of ['notFound', 'programError', 'unSafe'] as const) {
    await client.scene('showPage', renderProtocol[name]);
    await client.until(home.id, `document.activeElement.matches('button')`);
    await photograph(name);
  }
  setHomePageHeld(false);
  await client.scene('showPage', home.url);
}
