/** How fast the shell starts and how fast it talks, beside what the same browser does without it. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { offerRawCall } from '../driver/raw-call';
import type { RunningEngine } from '../src/shell/engine/engine-start';
import { browserBinary, findBrowser } from '../src/shell/engine/find-browser';
import { startEngine } from '../src/shell/engine/launcher';
import type { ShellPage } from '../src/shell/pages/page';
import { DesktopShell } from '../src/shell/shell';
import { hostPage } from '../src/shell/windows/host-page';

export const LIMITS = { start: 1.15, call: 1.3, megabyte: 60 };

const ROUNDS = 11;
/** A page has made so many calls before long. */
export const WARM_UP = 5000;
const MEGABYTE = 2 ** 20;

export const median = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!;
const newFolder = () => mkdtempSync(join(tmpdir(), 'bench-shell-'));
const removeFolder = (folder: string) => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });

/** Medians of two ways, taken in turns, so that a busy moment strikes both. */
export async function inTurns(rounds: number, ...ways: (() => Promise<number>)[]): Promise<number[]> {
  const times = ways.map((): number[] => []);
  for (let round = 0; round < rounds; round++) {
    for (const [index, way] of ways.entries()) times[index]!.push(await way());
  }
  return times.map(median);
}

export async function serve(listener: RequestListener): Promise<{ address: string; close(): void }> {
  const server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const close = () => {
    server.closeAllConnections();
    server.close();
  };
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, close };
}

export async function openShell(folder: string): Promise<{ shell: DesktopShell; engine: RunningEngine }> {
  const shell = new DesktopShell();
  shell.application.setPath('userData', folder);
  const settings = await shell.network.engineSettings();
  const switches = new Map([...settings.switches, ['headless', 'new'] as const]);
  const engine = await startEngine({ ...settings, profile: shell.application.profile, switches }, hostPage());
  await shell.attach(engine);
  return { shell, engine };
}

/** From the decision to start until the first page's first script asks the server for something. */
export async function measureStart(): Promise<{ shell: number; bare: number }> {
  let arrived = () => {};
  const { address, close } = await serve(({ url }, response) => {
    if (url === '/first') arrived();
    response.setHeader('content-type', 'text/html');
    response.end('<script>fetch("/first")</script>');
  });
  const folders = [newFolder(), newFolder()] as const;

  const untilFirstScript = async (start: () => Promise<() => Promise<unknown>>) => {
    const script = new Promise<void>(resolve => {
      arrived = resolve;
    });
    const begin = performance.now();
    const end = await start();
    await script;
    const took = performance.now() - begin;
    await end();
    return took;
  };
  const bare = () =>
    untilFirstScript(async () => {
      const root = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
      const args = [
        ...root,
        '--headless=new',
        '--no-first-run',
        `--user-data-dir=${folders[0]}`,
        `--app=${address}`,
      ];
      const child = spawn(browserBinary(findBrowser()!), args, { stdio: 'ignore' });
      return () => {
        child.kill();
        return once(child, 'exit');
      };
    });
  const shell = () =>
    untilFirstScript(async () => {
      const { shell, engine } = await openShell(folders[1]);
      shell.windows
        .create()
        .page.loadURL(address)
        .catch(() => {});
      return () => engine.close();
    });

  // The first starts fill the profiles.
  await bare();
  await shell();
  const [bareTime, shellTime] = await inTurns(ROUNDS, bare, shell);
  close();
  folders.forEach(removeFolder);
  return { bare: bareTime!, shell: shellTime! };
}

/** Answers the milliseconds for each of so many calls in a row. */
export const timedCalls = (call: string, count: number) => `(async () => {
  const start = performance.now();
  for (let n = 0; n < ${count}; n++) await ${call};
  return (performance.now() - start) / ${count};
})()`;

export interface MessageTimes {
  call: number;
  /** The same way without the shell's port. */
  rawCall: number;
  megabyteUp: number;
  megabyteDown: number;
}

export async function measureMessages(): Promise<MessageTimes> {
  const folder = newFolder();
  const { address, close } = await serve((_request, response) => response.end(' '));
  const { shell, engine } = await openShell(folder);
  const bridge = { name: 'bench', source: 'window.api = { ...__velmoraPort };' };
  const page = shell.windows.create({ bridge }).page as ShellPage;
  await page.loadURL(address);

  shell.messages.handle('echo', (_event, value) => value);
  shell.messages.handle('length', (_event, value) => value.length);
  const raw = await offerRawCall(page.session!);
  const timed = (call: string, count: number) => () =>
    page.executeJavaScript<number>(timedCalls(call, count));
  await page.executeJavaScript(`big = 'x'.repeat(${MEGABYTE}); 0`);
  const echo = `api.request('echo', 1)`;
  for (const way of [raw, echo]) await timed(way, WARM_UP)();
  const [rawCall, call] = await inTurns(ROUNDS, timed(raw, 200), timed(echo, 200));
  const [up, both] = await inTurns(
    ROUNDS,
    timed(`api.request('length', big)`, 1),
    timed(`api.request('echo', big)`, 1),
  );

  await engine.close();
  close();
  removeFolder(folder);
  return { call: call!, rawCall: rawCall!, megabyteUp: up!, megabyteDown: both! - up! };
}
