/** What a page's large upload takes, and how long others wait meanwhile, beside the browser alone. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startEngine } from '../src/shell/engine/launcher';
import type { EngineSession } from '../src/shell/engine/session';
import type { ShellPage } from '../src/shell/pages/page';
import { openPage, timed } from './network';
import { inTurns, openShell, serve } from './shell';
import { elsewhere, run, waitBeside } from './waiting';

/** Times the browser alone, milliseconds. */
export const LIMITS = { time: 1.1, wait: 20 };

const ROUNDS = 11;
const UPLOAD = timed(`await new Promise((done, fail) => {
  const request = new XMLHttpRequest();
  request.open('POST', '/');
  request.onload = done;
  request.onerror = fail;
  request.send(new Uint8Array(${20 * 2 ** 20}));
})`);

interface Upload {
  time: number;
  wait: number;
}
type Pages = [page: EngineSession, other: EngineSession];

export async function measureUploads(): Promise<{ shell: Upload; bare: Upload }> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-uploads-'));
  const { address, close } = await serve((request, response) => {
    response.setHeader('content-type', 'text/html');
    request.resume().once('end', () => response.end('<!doctype html>'));
  });
  const client = await openShell(join(folder, 'shell'));
  const switches = new Map([['headless', 'new']]);
  const browser = await startEngine(
    { profile: join(folder, 'bare'), switches, preferences: {}, localState: {} },
    '',
  );
  try {
    const window = client.shell.windows.create();
    const view = client.shell.windows.createView();
    window.addView(view);
    await window.page.loadURL(address);
    await view.page.loadURL(elsewhere(address));
    const inShell = [window.page, view.page].map(page => (page as ShellPage).session!) as Pages;
    await browser.follow();
    const alone: Pages = [await openPage(browser, address), await openPage(browser, elsewhere(address))];

    const upload = (pages: Pages) => async () => (await run(pages[0], UPLOAD)) as number;
    // The first ones pay for what all others share.
    await upload(inShell)();
    await upload(alone)();
    const [shell, bare] = await inTurns(ROUNDS, upload(inShell), upload(alone));
    return {
      shell: { time: shell!, wait: await waitBeside(...inShell, UPLOAD, ROUNDS) },
      bare: { time: bare!, wait: await waitBeside(...alone, UPLOAD, ROUNDS) },
    };
  } finally {
    await Promise.all([client.engine.close(), browser.close()]);
    close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}
