import { pathToFileURL } from 'node:url';
import { expect, test, vi } from 'vitest';
import { FakePage, type FakeWindow, fakeShell } from '../../test/support/fake-shell';
import { localData } from '../base/store/local-data';
import { APP_USER_LOCAL_TEMP_PATH, apis, endpoints, runtimeConfig, STATIC_PATH } from '../config';
import type { Page } from '../shell/types';
import type { ActionKind, Right } from '../vocabulary/contracts/channel';
import { cookieRuleFor, mayCall, mayReach, noteOpener, roleOf } from './rights';
import { ruleStore } from './rules/double-cloud-core';

const urlBelow = (folder: string, name: string) => pathToFileURL(`${folder}/${name}`).href;
const SHIPPED = 'vedozeroz://dist-render/render/pages/programError/index.html';
const HOME = `${runtimeConfig.appHost}/student/home?a=1`;
const GUEST = HOME.replace('www.', 'other.');
const PACKAGE = urlBelow(APP_USER_LOCAL_TEMP_PATH, 'lecture/7/index.html');
/** A page that courseware has written itself. */
const WRITTEN = urlBelow(APP_USER_LOCAL_TEMP_PATH, 'mine/index.html');
/** The same page. Its whole address, read as a path, lies in a package. */
const DISGUISED = `${WRITTEN.replace('file://', 'qelliveprotocol:/')}?/../../lecture/7`;
const STRANGER = 'https://stranger.example/?from=https://api.velmora.example';

const PICTURES = '/own pictures';
localData.set('screenShot', PICTURES);

/** Shows a page. `place` is "view", "window" (the window's own page), or the address of the page that frames it. */
function openPage(url: string, place: string) {
  const window = fakeShell.windows.create() as FakeWindow;
  const page = place === 'window' ? window.page : new FakePage('view', {});
  const isMainFrame = place === 'window' || place === 'view';
  Object.assign(page, { url: isMainFrame ? url : place, window });
  return { frame: { url, isMainFrame }, page: page as unknown as Page, window };
}

/** Calls of every kind, then calls that also name something: an event, an entry, a key, an address or a file. */
const CALLS: [action: ActionKind, right?: Right, target?: unknown][] = [
  ['calling'],
  ['failing'],
  ['controlling'],
  ['filing'],
  ['acting'],
  ['managing'],
  ['calling', 'announces', 'signalCallEvent'],
  ['calling', 'stores', 'LocalCommonData_ENTER_ROOM_CONFIG'],
  ['calling', 'remembers', 'isOpenUpDateWindow'],
  ['calling', 'fetches', 'http://localhost:8889/'],
  ['filing', 'changes', PACKAGE],
  ['filing', 'replaces', `${PICTURES}/new`],
];

test.each([
  // The columns: calling, failing, controlling, filing, acting, managing; then the calls that name something, in the
  // order of `CALLS`.
  [SHIPPED, 'view', 'client', '●●●●●● ●●●●●●'],
  [urlBelow(STATIC_PATH, 'clientUI/a.html'), 'window', 'client', '●●●●●● ●●●●●●'],
  [HOME, 'window', 'service', '●●●●●· ●●●●●●'],
  [`${apis.DREM}/any`, 'view', 'service', '●●●●●· ●●●●●●'],
  [PACKAGE, 'window', 'room', '●●●●·· ●●····'],
  [PACKAGE, 'view', 'courseware', '●●·●·· ······'],
  [WRITTEN, 'window', 'courseware', '●●·●·· ······'],
  [DISGUISED, 'window', 'courseware', '●●·●·· ······'],
  [`blob:${PACKAGE}`, 'view', 'courseware', '●●·●·· ······'],
  ['qelliveprotocol://c/courseware/index.html', 'view', 'courseware', '●●·●·· ······'],
  [GUEST, 'view', 'guest', '●●●··· ●●·●··'],
  [HOME, HOME, 'guest', '●●●··· ●●·●··'],
  [SHIPPED, HOME, 'guest', '●●●··· ●●·●··'],
  // A frame may do no more than the page around it.
  [GUEST, PACKAGE, 'courseware', '●●·●·· ······'],
  [PACKAGE, HOME, 'courseware', '●●·●·· ······'],
  [HOME, STRANGER, 'stranger', '······ ······'],
  ['chrome-error://chromewebdata/', 'view', 'failed', '·●···· ······'],
  ['chrome-error://chromewebdata/', HOME, 'stranger', '······ ······'],
  [HOME.replace('https', 'http'), 'view', 'stranger', '······ ······'],
  [STRANGER, 'window', 'stranger', '······ ······'],
  ['about:blank', 'view', 'stranger', '······ ······'],
  ['data:text/html,hello', 'view', 'stranger', '······ ······'],
  ['', 'view', 'stranger', '······ ······'],
])('the page %s (%s) has the role "%s" and the rights %s', (url, place, role, marks) => {
  const sender = openPage(url, place);
  expect(roleOf(sender)).toBe(role);
  const grantedMarks = CALLS.map(([action, right, target]) =>
    mayCall({ action, targets: right && { [right]: () => [target] } }, 'call', sender) ? '●' : '·',
  );
  expect(grantedMarks.join('')).toBe(marks.replace(' ', ''));
});

test('a page cannot change or close a page that has more rights', () => {
  const pages = [SHIPPED, HOME, PACKAGE, GUEST, STRANGER].map(url => openPage(url, 'view'));
  const reachTable = pages.map(sender =>
    pages.map(({ page }) => (mayReach(sender, page, 'call') ? '●' : '·')).join(''),
  );
  expect(reachTable).toEqual(['●●●●●', '●●●●●', '··●●●', '··●●●', '·····']);
});

test("only courseware gets no cookies of other companies' sites by the client's requests", () => {
  const sites = [HOME, STRANGER];
  const cookieTable = [HOME, GUEST, PACKAGE].map(url => sites.map(cookieRuleFor(openPage(url, 'view'))));
  expect(cookieTable).toEqual([
    [true, true],
    [true, true],
    [true, false],
  ]);
});

test('a view that courseware has opened has no more rights than courseware', () => {
  const { page } = openPage(SHIPPED, 'view');
  const end = vi.fn();
  const opener = openPage(PACKAGE, 'view');
  noteOpener(page, opener, end);
  expect(roleOf(page)).toBe('courseware');
  Object.assign(page, { url: HOME });
  expect(roleOf(page)).toBe('courseware');
  (opener.page as unknown as FakePage).end();
  expect(end).toHaveBeenCalled();
});

test('an entry of trustedOrigins that is no web origin is ignored', () => {
  const trustedOrigins = ['partner.example', 'client://pages', 'https://partner.example'];
  Object.assign(endpoints, { trustedOrigins });
  const addresses = ['about:blank', '', 'data:,a', 'https://partner.example/a'];
  expect(addresses.map(url => roleOf(openPage(url, 'view')))).toEqual([
    'stranger',
    'stranger',
    'stranger',
    'service',
  ]);
  Object.assign(endpoints, { trustedOrigins: undefined });
});

test('a home page that the request rules have moved to another host keeps its rights', () => {
  const movedPage = openPage(
    `${new URL(runtimeConfig.appHost).protocol}//spare.example/student/home`,
    'window',
  );
  expect(roleOf(movedPage)).toBe('stranger');
  ruleStore.write(JSON.stringify([{ cfg: [{ domain: 'spare.example', patterns: ['/student/'] }] }]));
  expect(roleOf(movedPage)).toBe('service');
});
