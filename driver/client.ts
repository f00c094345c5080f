/** Operates a client for scripts and tests: lists its windows, clicks, types, photographs, hears its announcements. */
import { type ChildProcess, fork, type StdioOptions } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { HeldKey } from './input';
import { PATIENCE } from './patience';
import type { Command, Commands, PageSummary, Report, WindowSummary } from './protocol';
import type { Scenes } from './scenes';

const DRIVEN_CLIENT = fileURLToPath(new URL('../build/app/driven.js', import.meta.url));

export interface DrivenOptions {
  env?: NodeJS.ProcessEnv;
  args?: string[];
  stdio?: 'inherit' | 'pipe' | 'ignore';
  /** An open file for the client's log. Without it, the log goes where `stdio` says. */
  logDescriptor?: number;
  /** The Node program that runs the client. If it has another name than Node's, the client runs as an installed one. */
  execPath?: string;
  /** The program of an installed client. Its own files must contain `driven.js`. */
  installedProgram?: string;
}

export class DrivenClient {
  /** All clients that this process has started, the latest last. */
  static readonly all: DrivenClient[] = [];

  readonly process: ChildProcess;
  /** The exit code, once it has ended. */
  readonly whenEnded: Promise<number | null>;
  readonly announcements: { name: string; uptimeMs: number }[] = [];
  /** Everything it printed, when `stdio` is "pipe". */
  output = '';
  private readonly pendingCommands = new Map<
    number,
    { resolve(value: unknown): void; reject(error: Error): void }
  >();
  private lastCommandId = 0;

  constructor({
    env = process.env,
    args = [],
    stdio = 'pipe',
    logDescriptor,
    installedProgram,
    execPath = installedProgram,
  }: DrivenOptions = {}) {
    const streams: StdioOptions = ['ignore', logDescriptor ?? stdio, stdio, 'ipc'];
    const script = installedProgram ? basename(DRIVEN_CLIENT) : DRIVEN_CLIENT;
    // Without the options of this process: they may load the TypeScript runner, which doubles the time of a start.
    this.process = fork(script, args, { env, stdio: streams, execPath, execArgv: [] });
    this.process.stdout?.on('data', data => (this.output += data));
    this.process.stderr?.on('data', data => (this.output += data));
    this.process.on('message', message => this.handleReport(message as Report));
    this.whenEnded = new Promise(resolve => this.process.once('exit', code => resolve(code)));
    DrivenClient.all.push(this);
    this.whenEnded.then(() => {
      for (const { reject } of this.pendingCommands.values()) reject(new Error('the client has ended'));
    });
  }

  listWindows = () => this.send('listWindows');
  run = (pageId: number, code: string) => this.send('run', pageId, code);
  crash = (pageId: number) => this.send('crash', pageId);
  crashBrowser = () => this.send('crashBrowser');
  close = (windowId: number) => this.send('close', windowId);
  press = (pageId: number, key: string, ...heldKeys: HeldKey[]) =>
    this.send('press', pageId, key, ...heldKeys);

  /** Brings the client into one of the situations of `scenes.ts`. */
  scene<K extends keyof Scenes>(
    name: K,
    ...args: Parameters<Scenes[K]>
  ): Promise<Awaited<ReturnType<Scenes[K]>>> {
    return this.send('scene', name, args) as Promise<Awaited<ReturnType<Scenes[K]>>>;
  }

  /** `click`, `tap`, `type` and `drag` wait for the element to appear. */
  async click(pageId: number, selector: string): Promise<void> {
    await this.until(pageId, existsCode(selector));
    await this.send('click', pageId, selector);
  }

  async tap(pageId: number, selector: string): Promise<void> {
    await this.until(pageId, existsCode(selector));
    await this.send('tap', pageId, selector);
  }

  async type(pageId: number, selector: string, text: string): Promise<void> {
    await this.until(pageId, existsCode(selector));
    await this.send('type', pageId, selector, text);
  }

  async drag(pageId: number, selector: string, targetSelector: string): Promise<void> {
    await this.until(pageId, existsCode(selector));
    await this.send('drag', pageId, selector, targetSelector);
  }

  async quit(): Promise<number | null> {
    await this.send('quit').catch(() => {});
    return this.whenEnded;
  }

  /** Photographs all visible windows as "<stage>-<id>.png". Windows that close meanwhile are left out. */
  async photograph(folder: string, stage = 'window'): Promise<string[]> {
    await mkdir(folder, { recursive: true });
    const visibleWindows = (await this.listWindows()).filter(({ isVisible }) => isVisible);
    const paths = await Promise.all(
      visibleWindows.map(async ({ id }) => {
        // The client has another working directory.
        const path = resolve(folder, `${stage}-${id}.png`);
        try {
          await this.send('photograph', id, path);
          return path;
        } catch (error) {
          if ((await this.listWindows()).some(window => window.id === id && window.isVisible)) throw error;
          return undefined;
        }
      }),
    );
    return paths.filter(path => path !== undefined);
  }

  /** The page, of a window or a view, whose address holds the text; waits until it has loaded. */
  async findPage(addressPart: string, limitMs = 15_000): Promise<PageSummary> {
    return waitFor(`a page with "${addressPart}"`, limitMs, async () => {
      const windows = await this.listWindows();
      const pages: PageSummary[] = windows.flatMap(window => [window, ...window.views]);
      return pages.find(({ url, isLoading }) => !isLoading && url.includes(addressPart));
    });
  }

  /** Waits until the code's result in the page is truthy, and returns it. */
  until<T = unknown>(pageId: number, code: string, limitMs = 15_000): Promise<T> {
    return waitFor(
      `"${code}"`,
      limitMs,
      async () => (await this.run(pageId, code).catch(() => undefined)) as T | undefined,
    );
  }

  waitForAnnouncement(name: string, limitMs = 20_000): Promise<{ name: string; uptimeMs: number }> {
    return waitFor(`the announcement ${name}`, limitMs, async () =>
      this.announcements.find(announcement => announcement.name === name),
    );
  }

  private send<K extends keyof Commands>(
    name: K,
    ...args: Parameters<Commands[K]>
  ): Promise<ReturnType<Commands[K]>> {
    const id = ++this.lastCommandId;
    return new Promise((resolve, reject) => {
      this.pendingCommands.set(id, { resolve: resolve as (value: unknown) => void, reject });
      if (!this.process.connected) return reject(new Error('the client has ended'));
      // The client may have ended a moment ago.
      this.process.send({ id, name, args } as Command, error => error && reject(error));
    });
  }

  private handleReport(report: Report): void {
    if ('announced' in report) {
      this.announcements.push({ name: report.announced, uptimeMs: report.uptimeMs });
      return;
    }
    const pendingCommand = this.pendingCommands.get(report.id);
    this.pendingCommands.delete(report.id);
    if (report.error === undefined) pendingCommand?.resolve(report.result);
    else pendingCommand?.reject(new Error(report.error));
  }
}

export type { WindowSummary };

const existsCode = (selector: string) => `document.querySelector(${JSON.stringify(selector)}) !== null`;

export async function waitFor<T>(
  description: string,
  limitMs: number,
  check: () => Promise<T | undefined>,
): Promise<T> {
  const endTime = Date.now() + limitMs * PATIENCE;
  while (Date.now() < endTime) {
    const result = await check();
    if (result) return result;
    await new Promise(resolve => setTimeout(resolve, 50));
  }
  throw new Error(`waited ${limitMs * PATIENCE} ms for ${description}`);
}
