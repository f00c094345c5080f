/** How much longer the browser takes to start when the client starts it than by itself. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { RunningEngine } from '../src/shell/engine/engine-start';
import { findBrowser, findBrowserBinary } from '../src/shell/engine/find-browser';
import { startEngine } from '../src/shell/engine/launcher';
import { DesktopShell } from '../src/shell/shell';
import { createHostPageHtml } from '../src/shell/windows/host-page';
import { median, startServer } from './measuring';

/**
 * How much longer than the bare browser the client may take: `addedMs`, or `share` of the bare browser's time if that is
 * more. On a fast computer the difference doesn't shrink, and on a busy one it grows with that time.
 */
export const LIMITS = { addedMs: 120, share: 0.25 };

const ROUND_COUNT = 21;

const createFolder = () => mkdtempSync(join(tmpdir(), 'bench-browser-'));
const removeFolder = (folder: string) => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });

/**
 * How long a bare browser takes from the start until a script of the first page reaches the server, and how much longer
 * the shell takes. Milliseconds.
 */
export async function measureBrowserStart(): Promise<{ browserTimeMs: number; addedMs: number }> {
  let onFirstScript = () => {};
  const { address, close } = await startServer(({ url }, response) => {
    if (url === '/first') onFirstScript();
    response.setHeader('content-type', 'text/html');
    response.end('<script>fetch("/first")</script>');
  });
  const folders = { browser: createFolder(), shell: createFolder() };

  const measureFirstScript = async (start: () => Promise<() => Promise<unknown>>) => {
    const whenFirstScript = new Promise<void>(resolve => {
      onFirstScript = resolve;
    });
    const startTime = performance.now();
    const stop = await start();
    await whenFirstScript;
    const durationMs = performance.now() - startTime;
    await stop();
    return durationMs;
  };
  const measureBrowser = () =>
    measureFirstScript(async () => {
      const rootSwitches = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
      const args = [
        ...rootSwitches,
        '--headless=new',
        '--no-first-run',
        `--user-data-dir=${folders.browser}`,
        `--app=${address}`,
      ];
      const child = spawn(findBrowserBinary(findBrowser()!), args, { stdio: 'ignore' });
      return () => {
        child.kill();
        return once(child, 'exit');
      };
    });
  const measureShell = () =>
    measureFirstScript(async () => {
      const { shell, engine } = await openShell(folders.shell);
      shell.windows
        .create()
        .page.loadURL(address)
        .catch(() => {});
      return () => engine.close();
    });

  // The first starts don't count, because they fill the profiles.
  await measureBrowser();
  await measureShell();
  const browserTimesMs: number[] = [];
  // Only neighbouring starts are compared, because the computer may be busier a few rounds later.
  const addedTimesMs: number[] = [];
  for (let round = 0; round < ROUND_COUNT; round++) {
    const browserTimeMs = await measureBrowser();
    browserTimesMs.push(browserTimeMs);
    addedTimesMs.push((await measureShell()) - browserTimeMs);
  }
  close();
  Object.values(folders).forEach(removeFolder);
  return { browserTimeMs: median(browserTimesMs), addedMs: median(addedTimesMs) };
}

async function openShell(folder: string): Promise<{ shell: DesktopShell; engine: RunningEngine }> {
  const shell = new DesktopShell();
  shell.application.setPath('userData', folder);
  const settings = await shell.network.readEngineSettings();
  const switches = new Map([...settings.switches, ['headless', 'new'] as const]);
  const engine = await startEngine(
    { ...settings, profileFolder: shell.application.profileFolder, switches },
    createHostPageHtml(),
  );
  await shell.attach(engine);
  return { shell, engine };
}
