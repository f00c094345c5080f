import { spawn } from 'node:child_process';
import { access } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { hasDisplay } from '../engine/display';
import type { RunningEngine } from '../engine/engine-start';
import type { EngineSession } from '../engine/session';
import { ShellError } from '../tools/errors';
import type {
  Desktop,
  DesktopFacility,
  Display,
  OpenDialogOptions,
  StartedPrograms,
  Unsubscribe,
  Window,
} from '../types';
import { setDefaultDevice } from './default-device';
import { createErrorBoxCall, createOpenDialogCall } from './dialogs';
import { createNotificationCall } from './notification';
import { findIdleTimeReader, findPowerWatcher } from './power';
import {
  createWindowsApiCall,
  findSystemProgram,
  isInstalled,
  type ProgramCall,
  runProgram,
} from './programs';
import { Shortcuts } from './shortcuts';
import { blockSleep, findSleepBlocker } from './sleep-blocker';
import { startTracing, stopTracing } from './tracing';
import { findSoundSystem, Volume } from './volume';
import { windowsVolume } from './windows/sound';

export interface DesktopOwner {
  programs: StartedPrograms;
  /** The id under which notifications appear on Windows. */
  getAppUserModelId(): string;
}

/** Counts as the primary display while no page is open, as before the first window. */
const DEFAULT_DISPLAY: Display = {
  size: { width: 1920, height: 1080 },
  workArea: { x: 0, y: 0, width: 1920, height: 1080 },
};

/**
 * Runs in a window's page, which knows the display that it is on. To see the others it needs the permission
 * "window-management".
 */
const PRIMARY_DISPLAY_SCRIPT = `(async () => {
  const details = await globalThis.getScreenDetails?.().catch(() => undefined);
  const display = details?.screens.find(({ isPrimary }) => isPrimary) ?? screen;
  const { width, height, availLeft: x, availTop: y, availWidth, availHeight } = display;
  return {
    size: { width, height },
    workArea: { x, y, width: availWidth, height: availHeight },
  };
})()`;

export class ShellDesktop implements Desktop {
  readonly volume: Desktop['volume'] = isWindows() ? windowsVolume : new Volume();
  readonly setDefaultDevice = setDefaultDevice;
  private readonly shortcuts = new Shortcuts();
  private browserSession: EngineSession | null = null;
  private hostOrigin = '';
  private readonly pageSessions = new Set<EngineSession>();
  /** Whether the dialog for choosing files is open. */
  private isChoosing = false;

  constructor(private readonly owner: DesktopOwner) {}

  attach(engine: RunningEngine): void {
    this.browserSession = engine.browser;
    this.hostOrigin = new URL(engine.hostAddress).origin;
    this.shortcuts.attach(engine);
    engine.onSession(session => {
      if (session.target.type !== 'page') return;
      this.pageSessions.add(session);
      session.onClosed(() => this.pageSessions.delete(session));
    });
  }

  has(facility: DesktopFacility): boolean {
    return FACILITIES[facility]();
  }

  async showErrorBox(title: string, text: string): Promise<void> {
    console.error(`${title}: ${text}`);
    const call = createErrorBoxCall(title, text);
    if (call) await runProgram(call);
  }

  async showOpenDialog(
    _window: Window | null,
    options: OpenDialogOptions,
  ): Promise<{ canceled: boolean; filePaths: string[] }> {
    const call = createOpenDialogCall(options);
    if (!call) {
      console.warn('the desktop offers no way to choose a file');
      return { canceled: true, filePaths: [] };
    }
    // Pages can ask again and again, without a click.
    if (this.isChoosing) return { canceled: true, filePaths: [] };
    this.isChoosing = true;
    const { code, output, error } = await runProgram(call).finally(() => {
      this.isChoosing = false;
    });
    if (code < 0) throw new ShellError('refused', `the file dialog did not open: ${error}`);
    const filePaths = output.split(/\r?\n/).filter(Boolean);
    return { canceled: filePaths.length === 0, filePaths };
  }

  notify(options: { title: string; body: string; icon?: string }): void {
    const call = createNotificationCall(options, this.owner.getAppUserModelId());
    if (call) this.runInBackground('notification', call);
    else console.warn(`no notification on this desktop: ${options.title}: ${options.body}`);
  }

  async openExternal(url: string): Promise<void> {
    if (!URL.canParse(url)) throw new ShellError('refused', `"${url}" is no address`);
    // Windows puts the address into the browser's command line, where options could follow after a quotation mark and a
    // space. In this form, web addresses have no spaces.
    const { code, error } = await runProgram(createOpenCall(new URL(url).href));
    if (code !== 0) throw new ShellError('refused', `the desktop did not open ${url}: ${error.trim()}`);
  }

  async openPath(path: string): Promise<string> {
    const fullPath = resolve(path);
    const isMissing = await access(fullPath).catch(() => true);
    if (isMissing) return `${fullPath} does not exist`;
    const { code, error } = await runProgram(createOpenCall(fullPath));
    return code === 0 ? '' : error.trim() || `the desktop did not open ${fullPath}`;
  }

  showItemInFolder(path: string): void {
    if (isWindows()) showInExplorer(resolve(path));
    else this.runInBackground('folder', createShowItemCall(resolve(path)));
  }

  async getPrimaryDisplay(): Promise<Display> {
    const [pageSession] = this.pageSessions;
    if (!pageSession) return DEFAULT_DISPLAY;
    const permission = { name: 'window-management' };
    const { hostOrigin: origin } = this;
    await this.browser.send('Browser.setPermission', { permission, setting: 'granted', origin });
    const evaluation = { expression: PRIMARY_DISPLAY_SCRIPT, awaitPromise: true, returnByValue: true };
    const { result } = await pageSession.send('Runtime.evaluate', evaluation);
    return result.value ?? DEFAULT_DISPLAY;
  }

  registerShortcut(accelerator: string, run: () => void): Unsubscribe {
    return this.shortcuts.register(accelerator, run);
  }

  blockDisplaySleep(): Unsubscribe {
    return blockSleep(this.owner.programs);
  }

  async startTracing(categories: string[]): Promise<void> {
    await startTracing(this.browser, categories);
  }

  stopTracing(path: string): Promise<string> {
    return stopTracing(this.browser, path);
  }

  private get browser(): EngineSession {
    if (!this.browserSession) throw new ShellError('engine', 'the engine has not been started');
    return this.browserSession;
  }

  private runInBackground(subject: string, call: ProgramCall): void {
    runProgram(call).then(({ code, error }) => {
      if (code !== 0) console.warn(`the desktop showed no ${subject}: ${error.trim()}`);
    });
  }
}

const isLinux = () => process.platform === 'linux';
const isWindows = () => process.platform === 'win32';

const FACILITIES: Record<DesktopFacility, () => boolean> = {
  'error-box': () => createErrorBoxCall('', '') !== null,
  'open-dialog': () => createOpenDialogCall({}) !== null,
  notification: () => createNotificationCall({ title: '', body: '' }, '') !== null,
  'open-external': () => !isLinux() || (hasDisplay() && isInstalled('xdg-open')),
  'show-item': () => !isLinux() || (hasDisplay() && isInstalled('xdg-open')),
  volume: () => isWindows() || findSoundSystem() !== null,
  'power-events': () => isWindows() || findPowerWatcher() !== null,
  'idle-time': () => isWindows() || findIdleTimeReader() !== null,
  'sleep-blocker': () => isWindows() || findSleepBlocker() !== null,
};

/** Opens an address or a whole path: neither begins like an option. */
function createOpenCall(target: string): ProgramCall {
  if (process.platform === 'darwin') return { program: 'open', args: [target] };
  if (isWindows()) return createWindowsApiCall('open', target);
  return { program: 'xdg-open', args: [target] };
}

/** The Explorer wants the quotes around the path alone, and ends with 1 whatever happened. */
function showInExplorer(path: string): void {
  const args = [`/select,"${path.replaceAll('"', '')}"`];
  const explorer = spawn(findSystemProgram('explorer'), args, {
    windowsVerbatimArguments: true,
    stdio: 'ignore',
  });
  explorer.once('error', error => console.warn('the desktop showed no folder:', error.message));
}

function createShowItemCall(path: string): ProgramCall {
  if (process.platform === 'darwin') return { program: 'open', args: ['-R', path] };
  if (!isInstalled('gdbus') || !process.env.DBUS_SESSION_BUS_ADDRESS) return createOpenCall(dirname(path));
  const managerName = 'org.freedesktop.FileManager1';
  const destination = ['--session', '--dest', managerName, '--object-path', '/org/freedesktop/FileManager1'];
  const itemUrl = pathToFileURL(path).href.replaceAll("'", '%27');
  return {
    program: 'gdbus',
    args: ['call', ...destination, '--method', `${managerName}.ShowItems`, `['${itemUrl}']`, ''],
  };
}
