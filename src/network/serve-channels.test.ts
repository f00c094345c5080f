import { beforeEach, expect, test } from 'vitest';
import {
  FakePage,
  fakeShell,
  requestFromPage,
  requestSyncFromPage,
  resetFakeShell,
  sendFromPage,
} from '../../test/support/fake-shell';
import { runtimeConfig } from '../config';
import { channelsFor, prefixed } from '../vocabulary/contracts/channel';
import { serve } from './serve-channels';

beforeEach(resetFakeShell);

const service = channelsFor('calling');
const table = prefixed('test_', {
  add: service.request<(a: number, b: number) => number>(),
  start: channelsFor('acting').request<() => string>(),
  tell: service.message<(text: string) => string>(),
  look: channelsFor('managing').question<() => number>(),
});

const SERVICE = `${runtimeConfig.appHost}/student/home`;
const OWN = 'vedozeroz://dist-render/render/pages/dialog/index.html';
const STRANGER = 'https://stranger.example/';

function openPage(url: string, isMainFrame = true): FakePage {
  const page = fakeShell.windows.create().page as FakePage;
  return Object.assign(page, { url, isMainFrame });
}

test('a channel answers only pages that may use it, and seems not to exist for all others', async () => {
  const receivedTexts: string[] = [];
  const stop = serve(fakeShell.messages, table, {
    test_add: (_event, a, b) => a + b,
    test_start: () => 'started',
    test_tell: (_event, text) => receivedTexts.push(text),
    test_look: () => 7,
  });
  const reachChannels = async (url: string, isMainFrame = true) => {
    const page = openPage(url, isMainFrame);
    receivedTexts.length = 0;
    sendFromPage(page, 'test_tell', 'a');
    const answers = [
      await requestFromPage(page, 'test_add', 1, 2).catch(String),
      await requestFromPage(page, 'test_start').catch(String),
    ];
    let lookAnswer: unknown;
    try {
      lookAnswer = requestSyncFromPage(page, 'test_look');
    } catch {}
    return [...answers, lookAnswer, receivedTexts.length];
  };
  const refusalOf = (name: string) => `Error: nobody answers "test_${name}"`;
  expect(await reachChannels(SERVICE)).toEqual([3, 'started', undefined, 1]);
  expect(await reachChannels(SERVICE, false)).toEqual([3, refusalOf('start'), undefined, 1]);
  expect(await reachChannels(OWN)).toEqual([3, 'started', 7, 1]);
  expect(await reachChannels(STRANGER)).toEqual([refusalOf('add'), refusalOf('start'), undefined, 0]);

  stop();
  expect((await reachChannels(OWN))[0]).toBe(refusalOf('add'));
});

test('a view from which courseware has called has no more rights than courseware from then on', async () => {
  serve(fakeShell.messages, { test_start: table.test_start }, { test_start: () => 'started' });
  const view = new FakePage('view', {});
  for (const url of ['qelliveprotocol://c/courseware/index.html', SERVICE]) {
    view.url = url;
    await expect(requestFromPage(view, 'test_start')).rejects.toThrow('nobody answers');
  }
});
