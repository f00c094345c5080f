/** A live teacher in a real browser: seen, lost, back again, and left. */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import type { Page } from '../../src/shell/types';
import { type RealShell, startRealShell } from '../support/real-shell';

let real: RealShell;
let page: Page;

beforeAll(async () => {
  real = await startRealShell(undefined, [['autoplay-policy', 'no-user-gesture-required']]);
  const entryPath = fileURLToPath(new URL('./entry.ts', import.meta.url));
  const { outputFiles } = await build({ entryPoints: [entryPath], bundle: true, write: false });
  ({ page } = real.shell.windows.create({ width: 400, height: 300 }));
  await page.loadURL(real.servePage(`<script>${outputFiles[0]!.text}</script>`));
});
afterEach(async () => expect(await run('errors')).toEqual([]));
afterAll(() => real[Symbol.asyncDispose]());

const run = (code: string) => page.executeJavaScript(code);
const expectHeard = () => expect.poll(() => run('heard'));
const countSessions = () => run('server.sessions.size');

test("the teacher's stream comes back by itself after the media server was away", async () => {
  const id = await run('play()');
  await expectHeard().toEqual([`onFirstVideo ${id}`]);
  await run('server.status = 0; server.end(); server.offerCount = 0');
  await expectHeard().toEqual([`onFirstVideo ${id}`, 'onInterrupted -1']);
  await delay(4000);
  // A class that asks too often could keep the server down.
  expect(await run('server.offerCount')).toBeLessThan(5);
  await run(`server.status = 201; frameBrightness.length = 0; dispatchEvent(new Event('online'))`);
  await expectHeard().toEqual([`onFirstVideo ${id}`, 'onInterrupted -1', `onFirstVideo ${id}`]);
  await expect.poll(() => run('new Set(frameBrightness).size')).toBeGreaterThan(5);
  await run(`live.destroy(${id})`);
  expect(await countSessions()).toBe(0);
});

test('a teacher who comes as a playlist is shown when it is there', async () => {
  let isThere = false;
  const filmFolder = new URL('../../service/offline/film/', import.meta.url);
  const mediaServer = createServer(({ url, headers }, response) => {
    response.setHeader('access-control-allow-origin', headers.origin!);
    response.setHeader('access-control-allow-credentials', 'true');
    if (isThere) response.end(readFileSync(new URL(`.${url!.replace(/\.ts$/, '.mpegts')}`, filmFolder)));
    else response.writeHead(404).end();
  }).listen(0, '127.0.0.1');
  await once(mediaServer, 'listening');
  const { port } = mediaServer.address() as AddressInfo;
  await run(`heard.length = 0; live.pullAndPlay(1, { cdn_url: 'http://127.0.0.1:${port}/index.m3u8' })`);
  await expectHeard().toEqual(['onInterrupted 4']);
  isThere = true;
  await expectHeard().toEqual(['onInterrupted 4', 'onFirstVideo 1']);
  await run('live.destroy(1)');
  mediaServer.close();
  mediaServer.closeAllConnections();
});

test('if the first of two addresses refuses the student, the second one is played', async () => {
  const addresses = `{ cdn_url: '/closed', cdn_url_list: ['http://media/class/whep'] }`;
  await run(`heard.length = 0; live.pullAndPlay(1, ${addresses})`);
  await expectHeard().toEqual(['onFirstVideo 1']);
  await run('live.destroy(1)');
});

test('a class that has not begun is shown when it begins; a student who may not watch is told so once', async () => {
  await run('server.status = 404');
  const id = await run('play()');
  await expectHeard().toEqual(['onInterrupted 404']);
  await run('server.status = 201');
  await expectHeard().toEqual(['onInterrupted 404', `onFirstVideo ${id}`]);
  await run('server.status = 403; server.end()');
  await expectHeard().toEqual(['onInterrupted 404', `onFirstVideo ${id}`, 'onInterrupted -1', 'onError 403']);
  await run('server.offerCount = 0');
  await delay(2000);
  expect(await run('server.offerCount')).toBe(0);

  // Some pages ask again at once.
  await run(
    `live.on('onError', (code, reason, id) => live.pullAndPlay(id, { cdn_url: '/class/whep' })); play()`,
  );
  await delay(3000);
  expect(await run('server.offerCount')).toBeLessThan(8);
  await run('live.destroy(); server.status = 201');
});

test.each([
  ['after the browser has refused a connection', 'status = 201, refuseOnce()'],
  ['whose camera is off', 'tracks.video = null'],
  ['whose media server makes the offer itself', 'makesOffers = true'],
])('a teacher is heard %s', async (_, setting) => {
  // Some pages ask for the status before there is a player.
  const id = await run(`server.${setting}, live.getStatus(), play()`);
  await expect.poll(() => run(`live.getElement(${id}).currentTime`)).toBeGreaterThan(0.5);
  await run('live.stop()');
  expect(await countSessions()).toBe(0);
  await run('live.destroy()');
});

test.each([0, 5, 50, 500])('a page that leaves after %d ms leaves nothing on the server', async pauseMs => {
  await run(`(async () => {
    const id = await play();
    live.pullAndPlay(id, { cdn_url: '/class/whep' });
    await new Promise(resolve => setTimeout(resolve, ${pauseMs}));
    live.stop(id);
    live.destroy(id);
    live.destroy(id);
  })()`);
  await delay(500);
  expect(await countSessions()).toBe(0);
});
