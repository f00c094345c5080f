/** A shell with a browser of its own and a small server for its pages, for one test file. */
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { RunningEngine } from '../../src/shell/engine/engine-start';
import { startEngine } from '../../src/shell/engine/launcher';
import { DesktopShell } from '../../src/shell/shell';
import { createHostPageHtml } from '../../src/shell/windows/host-page';
import { findSocketFolder } from './browser-leftovers';

export interface RealShell extends AsyncDisposable {
  shell: DesktopShell;
  engine: RunningEngine;
  /** Serves `html` and returns its address. With a `host` other than the usual one, the page is of another site. */
  servePage(html: string, host?: string): string;
}

export const createFolder = () => mkdtempSync(join(tmpdir(), 'velmora-shell-'));

/**
 * Starts a shell, which removes its folder when it is disposed. `switches` are for the browser, as the client gives
 * them. With `isOnDisplay`, the windows open on a display, otherwise the browser is headless.
 */
export async function startRealShell(
  folder = createFolder(),
  switches: readonly [name: string, value: string][] = [],
  isOnDisplay = false,
): Promise<RealShell> {
  const shell = new DesktopShell();
  shell.application.setPath('userData', folder);
  const settings = await shell.network.readEngineSettings();
  const engine = await startEngine(
    {
      ...settings,
      profileFolder: shell.application.profileFolder,
      switches: new Map([
        ...settings.switches,
        ...switches,
        ...(isOnDisplay ? [] : [['headless', 'new'] as const]),
      ]),
    },
    createHostPageHtml(),
  );
  // Else files that pages save would stay in the user's own folder.
  await engine.browser.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath: folder });
  const socketFolder = findSocketFolder(shell.application.profileFolder);
  await shell.attach(engine);

  const pages: string[] = [];
  const server = createServer((request, response) => {
    const html = pages[Number(new URL(request.url!, 'http://x').pathname.slice(1)) - 1];
    response.writeHead(html === undefined ? 404 : 200, { 'content-type': 'text/html; charset=utf-8' });
    response.end(html);
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;

  return {
    shell,
    engine,
    servePage: (html, host = '127.0.0.1') => `http://${host}:${port}/${pages.push(html)}`,
    async [Symbol.asyncDispose]() {
      server.close();
      server.closeAllConnections();
      await engine.close();
      await removeBrowserFolder(folder);
      if (socketFolder) await removeBrowserFolder(socketFolder);
    },
  };
}

/** Tries for some seconds, because processes of a killed browser may still write into the folder. */
export async function removeBrowserFolder(folder: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return rmSync(folder, { recursive: true, force: true });
    } catch (error) {
      if (attempt === 50) throw error;
      await delay(100);
    }
  }
}
