import { expect, test } from 'vitest';
import type { EngineRecord, EngineSession } from '../engine/session';
import { Host } from './host';

/** An engine window whose host page has a frame ready for each page that takes one. */
function fakeWindow(isThereBefore: boolean) {
  const calls: string[] = [];
  const listeners = new Map<string, (event: EngineRecord) => void>();
  let count = 0;
  const makeFrame = () => {
    const frameId = `frame ${++count}`;
    listeners.get('Page.frameAttached')!({ frameId, parentFrameId: 'window' });
    listeners.get('Page.frameNavigated')!({ frame: { id: frameId } });
  };
  const session = {
    target: { id: 'window', type: 'page' },
    on: (event: string, listener: (event: EngineRecord) => void) => listeners.set(event, listener),
    onClosed: () => {},
    async send(method: string, { expression = '' }: EngineRecord = {}) {
      const call = /\.(\w+\(\d*)/.exec(expression)?.[1];
      if (call) calls.push(call);
      if (method === 'Page.navigate' || /add|renew/.test(expression)) makeFrame();
      return method === 'Page.getFrameTree' ? { frameTree: isThereBefore ? { childFrames: [{}] } : {} } : {};
    },
  } as unknown as EngineSession;
  const engine = { browser: session, hostAddress: 'http://host/', desktop: Promise.resolve(null) };
  return { host: new Host(session, engine, isThereBefore), calls };
}

test.each([
  ['is loaded by the shell', false, ['begin(']],
  ['was there before the shell', true, ['renewFrame(', 'begin(']],
])('pages get their frames in order in a window whose page %s', async (_name, isThereBefore, first) => {
  const { host, calls } = fakeWindow(isThereBefore);
  expect(await Promise.all([7, 8, 9].map(page => host.addFrame(page)))).toEqual([
    'frame 1',
    'frame 2',
    'frame 3',
  ]);
  await host.call('report');
  expect(calls).toEqual([...first, 'add(7', 'add(8', 'add(9', 'report(']);
});
