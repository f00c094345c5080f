/** Lends the browser of Linux to a client that runs under Wine: its control pipe travels over loopback. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { findBrowser, findBrowserBinary } from '../../src/shell/engine/find-browser';

const PROFILE_SWITCH = '--user-data-dir=';
/** The last byte that is sent if the browser has ended normally. After a crash the connection is only cut. */
const NORMAL_END = '\x01';

interface LendingOptions {
  display: string;
  /** Where Wine keeps its drive C. */
  driveCFolder: string;
}

export async function lendBrowser({ display, driveCFolder }: LendingOptions) {
  const browserPath = findBrowserBinary(findBrowser()!);
  // The client's profile is in a folder with Chinese letters, which the browser can't use in every locale.
  const env = { ...process.env, DISPLAY: display, LC_ALL: 'C.UTF-8' };
  const server = createServer(socket => {
    // The first line holds the browser's arguments.
    socket
      .on('error', () => {})
      .once('data', firstChunk => {
        const lineEnd = firstChunk.indexOf('\n');
        const args = (JSON.parse(firstChunk.toString('utf8', 0, lineEnd)) as string[]).map(arg =>
          toLinux(arg, driveCFolder),
        );
        startBrowser(browserPath, args, env, socket, firstChunk.subarray(lineEnd + 1));
      });
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { port: (server.address() as AddressInfo).port, close: () => server.close() };
}

function startBrowser(
  browserPath: string,
  args: string[],
  env: NodeJS.ProcessEnv,
  socket: Socket,
  firstCommands: Buffer,
): void {
  const rootSwitches = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const browser = spawn(browserPath, [...rootSwitches, '--ozone-platform=x11', ...args], {
    env,
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  const commands = browser.stdio[3] as Writable;
  commands.on('error', () => {}).write(firstCommands);
  socket.pipe(commands);
  (browser.stdio[4] as Readable).pipe(socket, { end: false });
  // "close" comes later than "exit", when all output of the browser has arrived.
  browser.once('close', code => {
    removeLinks(args);
    if (code === 0) socket.end(NORMAL_END);
    else socket.destroy();
  });
  socket.once('close', () => browser.kill());
}

/** A killed browser of Linux leaves links in its profile, which the client under Wine could not remove. */
function removeLinks(args: string[]): void {
  const profileFolder = args.find(arg => arg.startsWith(PROFILE_SWITCH))?.slice(PROFILE_SWITCH.length);
  if (!profileFolder) return;
  for (const name of ['Lock', 'Socket', 'Cookie'])
    rmSync(join(profileFolder, `Singleton${name}`), { force: true });
}

/** "--user-data-dir=C:\users\li" → "--user-data-dir=/.../drive_c/users/li"; drive Z is the root of Linux. */
const toLinux = (argument: string, driveCFolder: string): string =>
  argument.replace(
    /\b([CZ]):\\(.*)/,
    (_, drive, path: string) => `${drive === 'C' ? driveCFolder : ''}/${path.replaceAll('\\', '/')}`,
  );
