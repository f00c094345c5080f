/** Clients are started, started twice, killed and ended: nothing stays behind and nothing keeps the next one away. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { symlink } from 'node:fs/promises';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { identityOf } from '../../src/shell/application/process-identity';
import { browserProcesses, socketFolder } from '../support/browser-leftovers';

const CLIENT = join(import.meta.dirname, 'small-client.ts');
/** Only a client that is stuck takes this long, even on a busy machine. */
const LIMIT_MS = 40_000;

let data: string;
let clients: Client[];

class Client {
  readonly lines: string[] = [];
  private errors = '';
  readonly ended: Promise<unknown[]>;
  private readonly child: ChildProcess;

  constructor(...args: string[]) {
    this.child = spawn(process.execPath, ['--import', 'tsx', CLIENT, data, ...args], {
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    this.child.stderr!.on('data', text => (this.errors += text));
    this.child.stdout!.on('data', text => this.lines.push(...String(text).split('\n').filter(Boolean)));
    this.ended = once(this.child, 'exit');
    clients.push(this);
  }

  get pid(): number {
    return this.child.pid!;
  }

  async line(start: string): Promise<string> {
    const findLine = () => this.lines.find(line => line.startsWith(start));
    return vi.waitUntil(findLine, { timeout: LIMIT_MS }).catch(() => {
      throw new Error(`No client said "${start}":\n${clients.map(client => client.output).join('\n')}`);
    });
  }

  private get output(): string {
    return [`Client ${this.pid}`, ...this.lines, this.errors].join('\n');
  }

  async browserPid(): Promise<number> {
    return Number((await this.line('ready')).split(' ')[1]);
  }

  closeTerminal(): void {
    this.child.stdout!.destroy();
  }

  kill(signal: NodeJS.Signals = 'SIGKILL'): void {
    this.child.kill(signal);
  }
}

/** False for a process that has ended, even if its parent hasn't taken note of that yet. */
const isRunning = (pid: number): boolean => identityOf(pid) !== null;
const waitForEnd = (pid: number) => vi.waitUntil(() => !isRunning(pid), { timeout: LIMIT_MS });

beforeEach(() => {
  clients = [];
  data = mkdtempSync(join(tmpdir(), 'velmora-client-'));
});
afterEach(async () => {
  for (const client of clients) client.kill();
  await Promise.all(clients.map(client => client.ended));
  // A browser still writes its settings while it ends.
  await vi.waitUntil(() => browserProcesses(data).length === 0, { timeout: LIMIT_MS });
  const socket = socketFolder(join(data, 'velmora/engine'));
  for (const folder of socket ? [data, socket] : [data]) {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
});

test('of two clients started at once only one stays, and it gets the links of later starts', async () => {
  const both = [new Client('velmora://a b'), new Client('velmora://a b')];
  const first = await Promise.race(both.map(client => client.line('ready').then(() => client)));
  const second = both.find(client => client !== first)!;
  await second.ended;
  expect(second.lines).toEqual(['second']);
  const third = new Client('velmora://open?id=1');
  await third.ended;
  expect(await first.line('heard velmora://open')).toBe('heard velmora://open?id=1');
});

test('the browser of a killed client ends, and the next client starts despite a leftover lock', async () => {
  const first = new Client();
  const browser = await first.browserPid();
  first.kill();
  await first.ended;
  await waitForEnd(browser);
  // Another process's lock is left, as after a kill of the browser itself or in a copied folder.
  const lock = join(data, 'velmora/engine/SingletonLock');
  rmSync(lock, { force: true });
  await symlink(`${hostname()}-${process.pid}`, lock);
  expect(await new Client().browserPid()).not.toBe(browser);
});

test('a client that cannot write its lock ends if the profile is in use', async () => {
  const first = new Client();
  await first.browserPid();
  const locks = join(data, 'velmora/instance');
  rmSync(locks, { recursive: true });
  writeFileSync(locks, 'no folder can be made here');
  const second = new Client();
  await second.ended;
  expect(second.lines).toEqual(['second']);
  first.kill();
  await first.ended;
  await waitForEnd(await first.browserPid());
  await new Client().line('ready');
});

test('a client whose browser crashes reports it, saves its work and ends', async () => {
  const client = new Client();
  process.kill(await client.browserPid(), 'SIGKILL');
  expect(await client.ended).toEqual([1, null]);
  expect(client.lines.slice(1)).toEqual([
    'gone Browser killed',
    'before-quit',
    'saved',
    'will-quit',
    'saved',
    'quit 1',
  ]);
});

// `browserProcesses` finds none on other systems.
test.runIf(process.platform === 'linux')('a crashed helper process of the browser is reported', async () => {
  const client = new Client();
  await client.line('ready');
  const [helper] = browserProcesses(data, '--type=utility');
  process.kill(Number(helper), 'SIGSEGV');
  expect(await client.line('gone')).toBe('gone utility crashed');
});

test('at SIGTERM a client saves its work, closes its browser and ends with code 0', async () => {
  const client = new Client();
  const browser = await client.browserPid();
  client.kill('SIGTERM');
  expect(await client.ended).toEqual([0, null]);
  expect(client.lines.slice(1)).toEqual(['before-quit', 'saved', 'will-quit', 'saved', 'quit 0']);
  expect(isRunning(browser)).toBe(false);
});

test('a client ends normally if its browser is ended at the same time, as when the user logs out', async () => {
  const client = new Client();
  const browser = await client.browserPid();
  client.kill('SIGTERM');
  process.kill(browser, 'SIGTERM');
  expect(await client.ended).toEqual([0, null]);
  expect(client.lines.slice(1)).toEqual(['before-quit', 'saved', 'will-quit', 'saved', 'quit 0']);
});

test('a client whose terminal was closed keeps running and ends normally', async () => {
  const client = new Client();
  await client.browserPid();
  client.closeTerminal();
  client.kill('SIGTERM');
  expect(await client.ended).toEqual([0, null]);
});

/** Waits until another client has taken over from the first one. Returns its process id. */
async function successorOf(first: Client): Promise<number> {
  const folder = join(data, 'velmora/instance');
  const lockOwner = () => {
    const lock = readdirSync(folder).find(name => name.startsWith('lock-'))!;
    return JSON.parse(readFileSync(join(folder, lock), 'utf8')).pid as number;
  };
  return vi.waitUntil(() => lockOwner() !== first.pid && lockOwner(), { timeout: LIMIT_MS });
}

test.each<[string, string, (first: Client) => unknown]>([
  ['a relaunched client waits for the end of the one before it', '--relaunch', () => {}],
  [
    'a start while the client still saves its work leads to a new client afterwards',
    '--slow',
    async first => {
      await first.browserPid();
      first.kill('SIGTERM');
      // Any line: on a busy machine, the first client may have ended before this one has started.
      await new Client().line('');
    },
  ],
])('%s', async (_name, option, startAgain) => {
  const first = new Client(option);
  await startAgain(first);
  expect(await first.ended).toEqual([0, null]);
  const next = await successorOf(first);
  expect(isRunning(next)).toBe(true);
  process.kill(next, 'SIGKILL');
  await waitForEnd(next);
});
