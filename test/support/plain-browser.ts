/** The installed browser by itself, without the client around its pages. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { Connection } from '../../src/shell/engine/connection';
import { findBrowser } from '../../src/shell/engine/find-browser';
import type { EngineSession } from '../../src/shell/engine/session';
import { createFolder, removeBrowserFolder } from './real-shell';

export interface PlainPage {
  run<T>(code: string): Promise<T>;
  /** A click as by hand, in the middle of the first element that matches. */
  click(selector: string): Promise<void>;
  /** The texts of the page's own dialogs; each is accepted, and gets the number 27 where it asks for something. */
  dialogs: string[];
  /** Saves a picture of the page as "<stage>.png". */
  photograph(folder: string, stage: string): Promise<string[]>;
  close(): Promise<void>;
}

export interface PlainBrowser extends AsyncDisposable {
  open(address: string, userAgent?: string): Promise<PlainPage>;
}

export async function startPlainBrowser(...extraSwitches: string[]): Promise<PlainBrowser> {
  const folder = createFolder();
  const rootSwitches = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const switches = [
    ...extraSwitches,
    '--headless=new',
    '--no-first-run',
    '--remote-debugging-pipe',
    `--user-data-dir=${folder}`,
  ];
  const child = spawn(findBrowser()!, [...rootSwitches, ...switches], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  const connection = new Connection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const { browser } = connection;
  return {
    async open(address, userAgent) {
      const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank' });
      const whenAttached = new Promise<EngineSession>(resolve => {
        const stopListening = connection.onSession(session => {
          if (session.target.id !== targetId) return;
          stopListening();
          resolve(session);
        });
      });
      await browser.send('Target.attachToTarget', { targetId, flatten: true });
      const session = await whenAttached;
      if (userAgent) await session.send('Emulation.setUserAgentOverride', { userAgent });
      // The browser closes the page, because a page that is just navigating to another can't be asked.
      const close = async () => void (await browser.send('Target.closeTarget', { targetId }));
      return { ...(await openPage(session, address)), close };
    },
    async [Symbol.asyncDispose]() {
      const whenEnded = once(child, 'exit');
      await browser.send('Browser.close').catch(() => child.kill());
      await whenEnded;
      await removeBrowserFolder(folder);
    },
  };
}

async function openPage(session: EngineSession, address: string): Promise<Omit<PlainPage, 'close'>> {
  const dialogs: string[] = [];
  session.on('Page.javascriptDialogOpening', ({ message }) => {
    dialogs.push(message);
    void session.send('Page.handleJavaScriptDialog', { accept: true, promptText: '27' });
  });
  await session.send('Page.enable');
  const whenLoaded = new Promise<void>(resolve => session.on('Page.loadEventFired', () => resolve()));
  await session.send('Page.navigate', { url: address });
  await whenLoaded;
  const run = async (expression: string) => {
    const answer = await session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description);
    return answer.result.value;
  };
  return {
    run,
    dialogs,
    async photograph(folder, stage) {
      const { data } = await session.send('Page.captureScreenshot', { format: 'png' });
      const path = join(folder, `${stage}.png`);
      await writeFile(path, data, 'base64');
      return [path];
    },
    async click(selector) {
      const [x, y] = await run(`(() => {
        const element = document.querySelector(${JSON.stringify(selector)});
        element.scrollIntoView({ block: 'nearest' });
        const { left, top, width, height } = element.getBoundingClientRect();
        return [left + width / 2, top + height / 2];
      })()`);
      for (const type of ['mousePressed', 'mouseReleased'] as const) {
        await session.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
      }
    },
  };
}
