import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PlugInElement, PlugInOptions } from './plug-ins/plug-in';
import { PpapiRecordPlayer } from './recorded-player';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function playerPage(type: 'default' | 'tss' = 'default') {
  const sent: { method: string; parameters: Record<string, unknown> }[] = [];
  const said: string[] = [];
  let handler: PlugInOptions['handler'];
  const player = new PpapiRecordPlayer({
    embed: options => {
      handler = options.handler;
      return { postMessage: (message: never) => void sent.push(message) } as unknown as PlugInElement;
    },
    host: { invokeMethod: name => said.push(name) },
    heartbeat: { send: () => said.push('beat'), stop: () => said.push('last beat') },
    screenConfig: { screenSwitch: type === 'tss' ? 1 : 0 },
  });
  const events = { networkError: () => said.push('failure') };
  const tell = (parameters: object) =>
    handler!({ data: JSON.stringify({ callback: 'callback', parameters }) } as MessageEvent<string>);
  return { player, sent, said, tell, create: () => player.createPlayer({ type, events }) };
}

test('before there is a player nothing is sent; the first seconds are left out', () => {
  const { player, sent, create } = playerPage();
  expect([player.play(), player.seek(20), player.setPlaySpeed('1.5X')]).toEqual([false, false, false]);
  expect(create()).toBe(create());
  for (const second of [0, 14, 14.5, 15]) player.seek(second);
  player.setPlaySpeed('0.8X');
  expect(sent.map(({ parameters }) => Object.values(parameters)[0])).toEqual([15, 15, 14.5, 15, 0.8]);
});

test('a wait of five seconds is one failure, until the player starts anew', () => {
  const { said, tell, create } = playerPage();
  create();
  const wait = () => tell({ type: 'OnBuffering' });
  wait();
  vi.advanceTimersByTime(2000);
  wait();
  vi.advanceTimersByTime(3000);
  wait();
  vi.advanceTimersByTime(10_000);
  expect(said).toEqual(['failure']);
  tell({ type: 'OnPlayerStart' });
  wait();
  vi.advanceTimersByTime(4000);
  tell({ type: 'OnPlayerStart' });
  vi.advanceTimersByTime(70_000);
  expect(said).toEqual(['failure', 'beat', 'beat']);
});

test('only the page with a place for the teacher tells where she is; leaving is told after the last beat', () => {
  const start = { url: '/a.m3u8', pos: 0, urlList: '[]' };
  const plain = playerPage();
  plain.create();
  plain.player.reStart(start);
  expect(plain.sent.at(-1)!.parameters).not.toHaveProperty('stream_w');
  const three = playerPage('tss');
  three.create();
  three.player.reStart(start);
  expect(three.sent.map(({ method }) => method)).toEqual(['set_mode', 'set_mode', 'start_player']);
  expect(three.sent.at(-1)!.parameters).toMatchObject({ stream_w: 960, head_x: 960, head_h: 240 });
  three.player.exit();
  expect(three.said).toEqual(['last beat', 'VideoShowExit']);
});
