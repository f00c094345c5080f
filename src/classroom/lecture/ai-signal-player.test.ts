import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import { ContainerTaskError } from '../../containers';
import { type ClassSignal, Hooks, type LectureRoomConfig } from '../../vocabulary';
import type { BusListener, MainWindow } from '../rooms/main-window';
import { AISignalPlayer } from './ai-signal-player';

const PAGE_ID = 6;
const QUESTIONS = [
  { sig_no: 20, data: { interactId: 5, text: 'first' } },
  { sig_no: 99, data: { interactId: 6 } },
];

let folder: string;
let sendRequest: (name: string, request?: unknown) => Promise<unknown>;
let player: AISignalPlayer;
const handleAIAction = vi.fn(async (_: ClassSignal) => {});
const sendToPage = vi.fn();

beforeEach(() => {
  vi.clearAllMocks();
  folder = mkdtempSync(join(tmpdir(), 'recorded-'));
  const lines = QUESTIONS.map((signal_data, index) => ({ time_produce: index, signal_data }));
  const text = [{ version: 4 }, ...lines].map(line => JSON.stringify(line)).join('\n');
  writeFileSync(join(folder, 'merge_signal.txt'), text);
  writeFileSync(join(folder, 'map.txt'), '{"at": [1, 2]}');
  player = new AISignalPlayer({
    containers: {
      _handleAIAction: handleAIAction,
      _queryContainerInfo: async ({ sig_no }) =>
        sig_no === 20
          ? { name: 'CODE_114', sourceType: 114, signalType: 3, closeSignalNo: 23, closeSignalType: 4 }
          : undefined,
    },
    listRoomContainers: () => [],
  });
  const window = {
    onMainMessage: (listener: BusListener) => {
      sendRequest = async (name, request) => {
        await listener(name, request, { sourceID: PAGE_ID, sourceContainer: 'browserView' });
        return sendToPage.mock.lastCall?.[1].data;
      };
      return () => {};
    },
    send2RenderProcess: sendToPage,
  } as unknown as MainWindow;
  const packageFolder = { path: folder, sourceType: 10, sourceTypeName: '' };
  player._bootstrap(
    { sourceConfig: { 10: packageFolder, 13: packageFolder } } as unknown as LectureRoomConfig,
    window,
  );
});
afterEach(() => removeFolder(folder));

const play = (action: string, data: object) => sendRequest('AISignalPlayerPlayAction', { action, data });

test('a question opens with its recorded signal and the page’s data, and "close" closes the latest one', async () => {
  expect(await play('send', { interactId: '5', extData: { isOpen: 1 } })).toEqual({ status: 0, data: {} });
  await play('send', { interactId: 5, extData: { tries: 2 } });
  await play('close', { interactId: 5, extData: { x: 1 } });
  expect(handleAIAction.mock.calls.map(([signal]) => signal)).toEqual([
    expect.objectContaining({ sig_no: 20 }),
    { sig_no: 20, data: { interactId: 5, text: 'first', isOpen: 1, tries: 2 } },
    { sig_no: 23, data: { x: 1 }, sig_v: 2, sig_ss: 0 },
  ]);
  expect(sendToPage.mock.lastCall).toEqual([
    'AISignalPlayerReturnData',
    { type: 'AISignalPlayerPlayAction', data: { status: 0, data: {} } },
    { targetId: PAGE_ID },
  ]);
});

test.each([
  ['a question that was not recorded', 'send', 7],
  ['a question for which no courseware came', 'send', 6],
  ['a close before anything was opened', 'close', 5],
])('%s is answered with an error, since the page waits for it', async (_what, action, interactId) => {
  expect(await play(action, { interactId })).toEqual({ status: 1, errmsg: expect.any(String) });
  expect(handleAIAction).not.toHaveBeenCalled();
});

test('thumbnails come with the address of their folder', async () => {
  const expected = { prefix: `file://${join(folder, '/')}`, config: { at: [1, 2] } };
  expect(await sendRequest('AISignalPlayerGetVideoThumbnail')).toEqual(expected);
});

test.each([
  ['a failed question', 114, 1],
  ['a failed game engine, which the room page restarts itself,', 85, 0],
])('%s is reported to the page %i times', async (_what, sourceType, reportCount) => {
  await play('send', { interactId: 5 });
  sendToPage.mockClear();
  const config = { containerName: 'one', sourceType } as ConstructorParameters<typeof ContainerTaskError>[0];
  player._handleErrorSignalHandle(new ContainerTaskError(config, Hooks.BOOTSTRAP, 'too slow', true));
  expect(sendToPage).toHaveBeenCalledTimes(reportCount);
});
