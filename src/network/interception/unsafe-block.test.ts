import { beforeEach, expect, test, vi } from 'vitest';
import { runtimeConfig } from '../../config';
import type { Page, ResourceType } from '../../shell/types';
import { Events } from '../../vocabulary/emitter';
import { UnSafeBlock } from './unsafe-block';

let isLookUpOn: boolean;
let replacesUnsafePages: boolean;
let answerLookUp: (value: unknown) => void;
const lookUp = vi.fn();
const report = vi.fn();
const page = Object.assign(new Events<{ 'did-navigate': []; 'did-stop-loading': [] }>(), {
  url: 'https://home.test/',
  replaceURL: vi.fn(),
});

beforeEach(() => {
  isLookUpOn = true;
  replacesUnsafePages = true;
  vi.clearAllMocks();
  lookUp.mockImplementation(() => new Promise(resolve => (answerLookUp = resolve)));
});

const block = new UnSafeBlock({
  isLookUpOn: () => isLookUpOn,
  replacesUnsafePages: () => replacesUnsafePages,
  safeDomains: ['good.test'],
  lookUp,
  report,
});

const navigate = (url: string, resourceType: ResourceType = 'mainFrame') =>
  block.detectURL({ url, resourceType, page: page as unknown as Page }, url);

test.each<[string, ResourceType, boolean]>([
  ['https://www.good.test/a', 'mainFrame', false],
  [`${runtimeConfig.appHost}/a`, 'mainFrame', false],
  ['https://notgood.test/a', 'subFrame', true],
  ['http://good.test/a', 'mainFrame', true],
  ['http://localhost:81/a', 'mainFrame', false],
  ['https://bad.test/a', 'xhr', false],
  ['vedozeroz://static/a', 'mainFrame', false],
])('%s as %s is looked up: %s', (url, type, isLookedUp) => {
  void navigate(url, type);
  expect(lookUp).toHaveBeenCalledTimes(isLookedUp ? 1 : 0);
  answerLookUp?.({ errNo: 0, data: {} });
});

test('one look-up serves all addresses requested meanwhile, and the unsafe page is replaced only once', async () => {
  const firstVisit = navigate('https://bad.test/1');
  await Promise.all([navigate('https://bad.test/2'), navigate('https://bad.test/3')]);
  expect(lookUp).toHaveBeenCalledTimes(1);
  answerLookUp({ errNo: 0, data: { block: true } });
  page.emit('did-navigate');
  await firstVisit;
  expect(report.mock.calls.map(([point]) => [point.blockUrl, point.isBlock, point.blockFailed])).toEqual([
    ['https://bad.test/1', true, 0],
    ['https://bad.test/2', true, 0],
    ['https://bad.test/3', true, 0],
  ]);
  expect(page.replaceURL).toHaveBeenCalledTimes(1);
});

test('an unsafe download, which shows no page, replaces the page that started it', async () => {
  const visit = navigate('https://bad.test/setup.exe');
  answerLookUp({ errNo: 0, data: { block: true } });
  page.emit('did-stop-loading');
  await visit;
  expect(page.replaceURL).toHaveBeenCalledTimes(1);
});

test('a page is not replaced if the student has left the unsafe one before the answer', async () => {
  page.url = 'https://bad.test/1';
  const visit = navigate(page.url);
  page.emit('did-navigate');
  await Promise.resolve();
  page.url = 'https://home.test/';
  answerLookUp({ errNo: 0, data: { block: true } });
  await visit;
  expect(page.replaceURL).not.toHaveBeenCalled();
});

test('a second link to the unsafe host, clicked before the first one has led there, is no way around', async () => {
  page.url = 'https://home.test/';
  const visit = navigate('https://bad.test/1');
  page.emit('did-stop-loading');
  await Promise.resolve();
  page.url = 'https://bad.test/2';
  answerLookUp({ errNo: 0, data: { block: true } });
  await visit;
  expect(page.replaceURL).toHaveBeenCalledTimes(1);
});

test.each([
  ['is refused', async () => ({ errNo: 5 })],
  ['fails', async () => Promise.reject(new Error('no network'))],
])('a look-up that %s does not replace the page, and is repeated the next time', async (_, respond) => {
  lookUp.mockImplementation(respond);
  await navigate('https://bad.test/1');
  await navigate('https://bad.test/1');
  expect(lookUp).toHaveBeenCalledTimes(2);
  expect(report).toHaveBeenCalledWith(expect.objectContaining({ isBlock: 0, blockFailed: 1 }));
  expect(page.replaceURL).not.toHaveBeenCalled();
});

test('one switch turns off the replacement of unsafe pages, and the other one the look-up', async () => {
  replacesUnsafePages = false;
  lookUp.mockResolvedValue({ errNo: 0, data: { block: 1 } });
  await navigate('https://bad.test/1');
  expect(page.replaceURL).not.toHaveBeenCalled();
  isLookUpOn = false;
  await navigate('https://bad.test/1');
  expect(lookUp).toHaveBeenCalledTimes(1);
});
