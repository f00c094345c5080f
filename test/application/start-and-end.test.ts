/** Clients are started, started twice, killed and ended: nothing stays behind and nothing keeps the next one away. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { symlink } from 'node:fs/promises';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { identityOf } from '../../src/shell/application/process-identity';
import { findSocketFolder, listBrowserPids } from '../support/browser-leftovers';

const CLIENT_PATH = join(import.meta.dirname, 'small-client.ts');
/** Only a client that is stuck takes this long, even on a busy machine. */
const LIMIT_MS = 40_000;

let dataFolder: string;
let clients: Client[];

class Client {
  readonly lines: string[] = [];
  private errors = '';
  readonly whenEnded: Promise<unknown[]>;
  private readonly child: ChildProcess;

  constructor(...args: string[]) {
    this.child = spawn(process.execPath, ['--import', 'tsx', CLIENT_PATH, dataFolder, ...args], {
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    this.child.stderr!.on('data', text => (this.errors += text));
    this.child.stdout!.on('data', text => this.lines.push(...String(text).split('\n').filter(Boolean)));
    this.whenEnded = once(this.child, 'exit');
    clients.push(this);
  }

  get pid(): number {
    return this.child.pid!;
  }

  async waitForLine(prefix: string): Promise<string> {
    const findLine = () => this.lines.find(line => line.startsWith(prefix));
    return vi.waitUntil(findLine, { timeout: LIMIT_MS }).catch(() => {
      throw new Error(`No client said "${prefix}":\n${clients.map(client => client.output).join('\n')}`);
    });
  }

  private get output(): string {
    return [`Client ${this.pid}`, ...this.lines, this.errors].join('\n');
  }

  async readBrowserPid(): Promise<number> {
    return Number((await this.waitForLine('ready')).split(' ')[1]);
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
  dataFolder = mkdtempSync(join(tmpdir(), 'velmora-client-'));
});
afterEach(async () => {
  for (const client of clients) client.kill();
  await Promise.all(clients.map(client => client.whenEnded));
  // A browser still writes its settings while it ends.
  await vi.waitUntil(() => listBrowserPids(dataFolder).length === 0, { timeout: LIMIT_MS });
  const socketFolder = findSocketFolder(join(dataFolder, 'velmora/engine'));
  for (const folder of socketFolder ? [dataFolder, socketFolder] : [dataFolder]) {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
});

test('of two clients started at once only one stays, and it gets the links of later starts', async () => {
  const twoClients = [new Client('velmora://a b'), new Client('velmora://a b')];
  const firstClient = await Promise.race(
    twoClients.map(client => client.waitForLine('ready').then(() => client)),
  );
  const secondClient = twoClients.find(client => client !== firstClient)!;
  await secondClient.whenEnded;
  expect(secondClient.lines).toEqual(['second']);
  const thirdClient = new Client('velmora://open?id=1');
  await thirdClient.whenEnded;
  expect(await firstClient.waitForLine('heard velmora://open')).toBe('heard velmora://open?id=1');
});

test('the browser of a killed client ends, and the next client starts despite a leftover lock', async () => {
  const firstClient = new Client();
  const browserPid = await firstClient.readBrowserPid();
  firstClient.kill();
  await firstClient.whenEnded;
  await waitForEnd(browserPid);
  // Another process's lock is left, as after a kill of the browser itself or in a copied folder.
  const lockPath = join(dataFolder, 'velmora/engine/SingletonLock');
  rmSync(lockPath, { force: true });
  await symlink(`${hostname()}-${process.pid}`, lockPath);
  expect(await new Client().readBrowserPid()).not.toBe(browserPid);
});

test('a client that cannot write its lock ends if the profile is in use', async () => {
  const firstClient = new Client();
  await firstClient.readBrowserPid();
  const locksPath = join(dataFolder, 'velmora/instance');
  rmSync(locksPath, { recursive: true });
  writeFileSync(locksPath, 'no folder can be made here');
  const secondClient = new Client();
  await secondClient.whenEnded;
  expect(secondClient.lines).toEqual(['second']);
  firstClient.kill();
  await firstClient.whenEnded;
  await waitForEnd(await firstClient.readBrowserPid());
  await new Client().waitForLine('ready');
});

test('a client whose browser crashes reports it, saves its work and ends', async () => {
  const client = new Client();
  process.kill(await client.readBrowserPid(), 'SIGKILL');
  expect(await client.whenEnded).toEqual([1, null]);
  expect(client.lines.slice(1)).toEqual([
    'gone Browser killed',
    'before-quit',
    'saved',
    'will-quit',
    'saved',
    'quit 1',
  ]);
});

// `listBrowserPids` finds none on other systems.
test.runIf(process.platform === 'linux')('a crashed helper process of the browser is reported', async () => {
  const client = new Client();
  await client.waitForLine('ready');
  const [helperPid] = listBrowserPids(dataFolder, '--type=utility');
  process.kill(Number(helperPid), 'SIGSEGV');
  expect(await client.waitForLine('gone')).toBe('gone utility crashed');
});

test('at SIGTERM a client saves its work, closes its browser and ends with code 0', async () => {
  const client = new Client();
  const browserPid = await client.readBrowserPid();
  client.kill('SIGTERM');
  expect(await client.whenEnded).toEqual([0, null]);
  expect(client.lines.slice(1)).toEqual(['before-quit', 'saved', 'will-quit', 'saved', 'quit 0']);
  expect(isRunning(browserPid)).toBe(false);
});

test('a client ends normally if its browser is ended at the same time, as when the user logs out', async () => {
  const client = new Client();
  const browserPid = await client.readBrowserPid();
  client.kill('SIGTERM');
  process.kill(browserPid, 'SIGTERM');
  expect(await client.whenEnded).toEqual([0, null]);
  expect(client.lines.slice(1)).toEqual(['before-quit', 'saved', 'will-quit', 'saved', 'quit 0']);
});

test('a client whose browser alone is quit saves its work, too', async () => {
  const client = new Client();
  process.kill(await client.readBrowserPid(), 'SIGTERM');
  expect(await client.whenEnded).toEqual([0, null]);
  expect(client.lines.slice(1)).toEqual(['before-quit', 'saved', 'will-quit', 'saved', 'quit 0']);
});

test('a client whose terminal was closed keeps running and ends normally', async () => {
  const client = new Client();
  await client.readBrowserPid();
  client.closeTerminal();
  client.kill('SIGTERM');
  expect(await client.whenEnded).toEqual([0, null]);
});

/** Waits until another client has taken over from the first one. Returns its process id. */
async function waitForSuccessor(firstClient: Client): Promise<number> {
  const folder = join(dataFolder, 'velmora/instance');
  const readLockOwner = () => {
    const lockName = readdirSync(folder).find(name => name.startsWith('lock-'))!;
    return JSON.parse(readFileSync(join(folder, lockName), 'utf8')).pid as number;
  };
  return vi.waitUntil(() => readLockOwner() !== firstClient.pid && readLockOwner(), { timeout: LIMIT_MS });
}

test.each<[string, string, (firstClient: Client) => unknown]>([
  ['a relaunched client waits for the end of the one before it', '--relaunch', () => {}],
  [
    'a start while the client still saves its work leads to a new client afterwards',
    '--slow',
    async firstClient => {
      await firstClient.readBrowserPid();
      firstClient.kill('SIGTERM');
      // Any line: on a busy machine, the first client may have ended before this one has started.
      await new Client().waitForLine('');
    },
  ],
])('%s', async (_name, option, startAgain) => {
  const firstClient = new Client(option);
  await startAgain(firstClient);
  expect(await firstClient.whenEnded).toEqual([0, null]);
  const nextPid = await waitForSuccessor(firstClient);
  expect(isRunning(nextPid)).toBe(true);
  process.kill(nextPid, 'SIGKILL');
  await waitForEnd(nextPid);
});
