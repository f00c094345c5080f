import { pathToFileURL } from 'node:url';
import { expect, test, vi } from 'vitest';
import { FakePage, type FakeWindow, fakeShell } from '../../test/support/fake-shell';
import { localData } from '../base/store/local-data';
import { APP_USER_LOCAL_TEMP_PATH, apis, endpoints, runtimeConfig, STATIC_PATH } from '../config';
import type { Page } from '../shell/types';
import type { Deed, Right } from '../vocabulary/contracts/channel';
import { lend, mayAsk, mayReach, whoseIs } from './rights';
import { ruleStore } from './rules/double-cloud-core';

vi.mock('../shell', async () => (await import('../../test/support/fake-shell')).fakeShell);

const below = (folder: string, name: string) => pathToFileURL(`${folder}/${name}`).href;
const SHIPPED = 'vedozeroz://dist-render/render/pages/programError/index.html';
const HOME = `${runtimeConfig.appHost}/student/home?a=1`;
const GUEST = HOME.replace('www.', 'other.');
const PACKAGE = below(APP_USER_LOCAL_TEMP_PATH, 'lecture/7/index.html');
/** Courseware has made it. */
const WRITTEN = below(APP_USER_LOCAL_TEMP_PATH, 'mine/index.html');
const STRANGER = 'https://stranger.example/?from=https://api.velmora.example';

const PICTURES = '/pictures of his';
localData.set('screenShot', PICTURES);

/** Where a page is shown: in a view, in the window's own place, or as a frame of the page named. */
function open(url: string, place: string) {
  const window = fakeShell.windows.create() as FakeWindow;
  const page = place === 'window' ? window.page : new FakePage('view', {});
  const isMainFrame = place === 'window' || place === 'view';
  Object.assign(page, { url: isMainFrame ? url : place, window });
  return { frame: { url, isMainFrame }, page: page as unknown as Page, window };
}

/** What a call comes to, and what it names. */
const WISHES: [deed: Deed, right?: Right, wish?: unknown][] = [
  ['calling'],
  ['failing'],
  ['guiding'],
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
  // calling, failing, guiding, filing, acting, managing; then the names, from the signal on
  [SHIPPED, 'view', 'client', '●●●●●● ●●●●●●'],
  [below(STATIC_PATH, 'clientUI/a.html'), 'window', 'client', '●●●●●● ●●●●●●'],
  [HOME, 'window', 'service', '●●●●●· ●●●●●●'],
  [`${apis.DREM}/any`, 'view', 'service', '●●●●●· ●●●●●●'],
  [PACKAGE, 'window', 'room', '●●●●·· ●●····'],
  [PACKAGE, 'view', 'courseware', '●●·●·· ······'],
  [WRITTEN, 'window', 'courseware', '●●·●·· ······'],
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
])('%s (%s) is of the %s, and may: %s', (url, place, whose, marks) => {
  const sender = open(url, place);
  expect(whoseIs(sender)).toBe(whose);
  const may = WISHES.map(([deed, right, wish]) =>
    mayAsk({ deed, wishes: right && { [right]: () => [wish] } }, 'call', sender) ? '●' : '·',
  );
  expect(may.join('')).toBe(marks.replace(' ', ''));
});

test('no page changes or ends one that may do more on the computer', () => {
  const pages = [SHIPPED, HOME, PACKAGE, GUEST, STRANGER].map(url => open(url, 'view'));
  const reached = pages.map(sender =>
    pages.map(({ page }) => (mayReach(sender, page, 'call') ? '●' : '·')).join(''),
  );
  expect(reached).toEqual(['●●●●●', '●●●●●', '··●●●', '··●●●', '·····']);
});

test('a view in which courseware was, or that it has opened, may do no more than courseware', () => {
  const own = open(PACKAGE, 'view');
  mayAsk({ deed: 'calling' }, 'call', own);
  Object.assign(own.page, { url: SHIPPED });
  expect(whoseIs(own.page)).toBe('courseware');

  const { page } = open(SHIPPED, 'view');
  const end = vi.fn();
  const opener = open(PACKAGE, 'view');
  lend(page, opener, end);
  expect(whoseIs(page)).toBe('courseware');
  Object.assign(page, { url: HOME });
  expect(whoseIs(page)).toBe('courseware');
  (opener.page as unknown as FakePage).end();
  expect(end).toHaveBeenCalled();
});

test('an entry without an origin lets nobody in', () => {
  const trustedOrigins = ['partner.example', 'client://pages', 'https://partner.example'];
  Object.assign(endpoints, { trustedOrigins });
  const addresses = ['about:blank', '', 'data:,a', 'https://partner.example/a'];
  expect(addresses.map(url => whoseIs(open(url, 'view')))).toEqual([
    'stranger',
    'stranger',
    'stranger',
    'service',
  ]);
  Object.assign(endpoints, { trustedOrigins: undefined });
});

test('a home page that the request rules have moved to another host is still the home page', () => {
  const moved = open(`${new URL(runtimeConfig.appHost).protocol}//spare.example/student/home`, 'window');
  // The store outlives a test run.
  ruleStore.write('[]');
  expect(whoseIs(moved)).toBe('stranger');
  ruleStore.write(JSON.stringify([{ cfg: [{ domain: 'spare.example', patterns: ['/student/'] }] }]));
  expect(whoseIs(moved)).toBe('service');
});
