/** A display in memory with a window manager: real windows on a computer that has no screen. Linux only. */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { ensurePrograms } from './system-packages';

export interface MemoryDisplay {
  /** For the variable DISPLAY. */
  name: string;
  close(): void;
}

const DESKTOP_SETTINGS_PATH = '/etc/xdg/openbox/rc.xml';
const TASK_BAR_HEIGHT = 40;

export function ensureDisplayPrograms(): void {
  ensurePrograms({
    '/usr/bin/Xvfb': 'xvfb',
    '/usr/bin/openbox': 'openbox',
    '/usr/bin/xdotool': 'xdotool',
  });
}

export async function openDisplay(size = '1920x1080'): Promise<MemoryDisplay> {
  ensureDisplayPrograms();
  // Xvfb finds a free display number by itself, and writes it to the fourth stream.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${size}x24`, '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const name = `:${await readDisplayNumber(server)}`;
  // Moves the display's own mouse pointer into a corner. In the middle it would hover over each new window, and disturb
  // the clicks of the driver.
  spawnSync('xdotool', ['mousemove', ...size.split('x')], { env: { ...process.env, DISPLAY: name } });
  const folder = mkdtempSync(join(tmpdir(), 'velmora-display-'));
  const settingsPath = join(folder, 'desktop.xml');
  writeFileSync(settingsPath, reserveTaskBarSpace(readFileSync(DESKTOP_SETTINGS_PATH, 'utf8')));
  const windowManager = spawn('openbox', ['--config-file', settingsPath], {
    env: { ...process.env, DISPLAY: name },
    stdio: 'ignore',
  });
  const close = () => {
    windowManager.kill();
    server.kill();
    rmSync(folder, { recursive: true, force: true });
  };
  process.once('exit', close);
  return { name, close };
}

/** Keeps the place of a task bar free, because families' desktops have one, and rooms open in another way there. */
const reserveTaskBarSpace = (settings: string): string =>
  settings.replace('<bottom>0</bottom>', `<bottom>${TASK_BAR_HEIGHT}</bottom>`);

function readDisplayNumber(server: ChildProcess): Promise<string> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.once('exit', code => reject(new Error(`the display did not open, Xvfb ended with ${code}`)));
    (server.stdio[3] as Readable).once('data', data => resolve(String(data).trim()));
  });
}
