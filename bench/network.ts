/**
 * What the shell's network context costs a page: 300 resources of a server 20 ms away, and 100 MB of a client scheme.
 * Beside it the same browser without any interception does the same, in turns.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { waitFor } from '../driver/client';
import type { RunningEngine } from '../src/shell/engine/engine-start';
import { startEngine } from '../src/shell/engine/launcher';
import type { EngineSession } from '../src/shell/engine/session';
import { addressMap } from '../src/shell/network/address-map';
import { ShellNetwork } from '../src/shell/network/network';
import { hostPage } from '../src/shell/windows/host-page';
import { median } from './shell';
import { run } from './waiting';

const RESOURCES = 300;
const LATENCY = 20;
const BIG = 100 * 1024 * 1024;
const OWN_FILE = 'own://big/file';
const ROUNDS = 9;
/** Times as long as without the shell. */
export const LIMIT = 1.1;

export interface Comparison {
  name: string;
  shell: number;
  bare: number;
}

export async function measureNetwork(): Promise<Comparison[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-network-'));
  const file = join(folder, 'big.bin');
  writeFileSync(file, Buffer.alloc(BIG));
  const network = new ShellNetwork({
    cacheFolder: () => join(folder, 'shell'),
    userAgent: () => 'bench',
    certificateRefused: () => {},
  });
  network.schemes.registerPrivileged([{ scheme: 'own', privileges: {} }]);
  network.schemes.handleFile('own', () => ({ path: file }));
  const server = await distantServer();
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const settings = await network.engineSettings();
  const start = (name: string) =>
    startEngine(
      {
        profile: join(folder, name),
        switches: new Map([
          ['disable-web-security', ''],
          ['headless', 'new'],
        ]),
        preferences: settings.preferences,
        localState: {},
      },
      hostPage(),
    );
  const [shell, bare] = await Promise.all([start('shell'), start('bare')]);
  try {
    network.attach(shell, {
      findAsker: () => null,
      isHostFrame: () => false,
      isHostPage: () => false,
      sentOn: () => {},
    });
    await Promise.all([shell.follow(), bare.follow()]);
    const pages = { shell: await openPage(shell, origin), bare: await openPage(bare, origin) };
    const resources = await compare(`${RESOURCES} resources at ${LATENCY} ms`, pages, () => loadResources);
    const big = await compare('100 MB', pages, side =>
      download(side === 'shell' ? addressMap.toEngine(OWN_FILE) : network.addressOfBody(OWN_FILE)),
    );
    return [resources, big];
  } finally {
    await Promise.all([shell.close(), bare.close()]);
    server.closeAllConnections();
    server.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}

/** Page code; each answers its own milliseconds. */
export const timed = (work: string) =>
  `(async () => { const start = performance.now(); ${work}; return performance.now() - start })()`;
const loadResources = timed(`await Promise.all(Array.from({ length: ${RESOURCES} }, (_, i) =>
  fetch('/r' + i + '?' + Math.random()).then(r => r.text())))`);
const download = (url: string) =>
  timed(`const r = (await fetch('${url}')).body.getReader(); while (!(await r.read()).done);`);

type Side = 'shell' | 'bare';

async function compare(
  name: string,
  pages: Record<Side, EngineSession>,
  code: (side: Side) => string,
): Promise<Comparison> {
  const times: Record<Side, number[]> = { shell: [], bare: [] };
  for (let round = 0; round < ROUNDS; round++) {
    for (const side of ['bare', 'shell'] as const) {
      const time = (await run(pages[side], code(side))) as number;
      // The first round warms up.
      if (round > 0) times[side].push(time);
    }
  }
  return { name, shell: median(times.shell), bare: median(times.bare) };
}

export async function openPage(engine: RunningEngine, origin: string): Promise<EngineSession> {
  const opened: EngineSession[] = [];
  const unfollow = engine.onSession(session => void opened.push(session));
  const { targetId } = await engine.browser.send('Target.createTarget', { url: 'about:blank' });
  const session = await waitFor('the page', 10_000, async () =>
    opened.find(({ target }) => target.id === targetId),
  );
  unfollow();
  await session.send('Page.enable');
  const loaded = new Promise(resolve => session.on('Page.loadEventFired', resolve));
  await session.send('Page.navigate', { url: `${origin}/page` });
  await loaded;
  return session;
}

async function distantServer(): Promise<Server> {
  const server = createServer((request, response) => {
    const answer = () => response.writeHead(200, { 'content-type': 'text/html' }).end('<p>resource');
    request.resume().once('end', () => setTimeout(answer, LATENCY));
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  return server;
}
