import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { Events } from '../../vocabulary/emitter';
import { ShellError } from '../tools/errors';
import { within } from '../tools/time-limit';
import type { ProcessGoneDetails } from '../types';
import { createShellSwitches } from './command-line-switches';
import { Connection } from './connection';
import { crashFolderOf } from './crashed-helpers';
import { hasDisplay } from './display';
import type { EngineOptions, RunningEngine } from './engine-start';
import { findBrowser, findBrowserBinary } from './find-browser';
import { HOST_PAGE_HOSTNAME, serveHostPage } from './host-server';
import { PRODUCT_NAME } from './product';
import { mergeRecords, prepareProfile } from './profile';
import { X11Desktop } from './x11-desktop';

const CLOSE_LIMIT_MS = 5000;
/** A browser never answers where an administrator has forbidden remote debugging. */
const START_LIMIT_MS = 60_000;

const ALLOW = 1;
/**
 * Permissions that the client's pages have without a prompt, which nobody could answer for a frame. The engine grants
 * cameras and microphones to named sites only, and looks at the site of the page around the frames.
 */
const PERMISSIONS = ['clipboard'];
const RECORDER_PERMISSIONS = ['media_stream_camera', 'media_stream_mic'];
const ALLOWED_ON_HOST_PAGES = { [`http://${HOST_PAGE_HOSTNAME},*`]: { setting: ALLOW } };
/** Written exactly as the browser stores them. Otherwise the client would rewrite the browser's file before each start. */
const PREFERENCES = {
  // The browser would show a torn part of its toolbar over the page when a download begins.
  download_bubble: { partial_view_enabled: false },
  // The address in the footer would be that of the host page.
  printing: { print_header_footer: false },
  // Turns off the browser's offer to save passwords, which covers a third of the window until it is closed, and its lists of
  // earlier entries below text fields.
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  // Forgets the zoom. In a frame without scripts, or one that a page has written with `document.open()`, Ctrl and the wheel
  // zoom all windows, and elsewhere the student can't undo that.
  partition: undefined,
  profile: {
    // Else the browser asks its maker whether the password that a student signs in with has been stolen.
    password_manager_leak_detection: false,
    default_content_setting_values: Object.fromEntries(PERMISSIONS.map(name => [name, ALLOW])),
    content_settings: {
      exceptions: Object.fromEntries(RECORDER_PERMISSIONS.map(name => [name, ALLOWED_ON_HOST_PAGES])),
    },
  },
};

/**
 * Starts the installed browser and resolves once it answers. The page of `hostPageHtml` fills each of its windows.
 * Very seldom the browser exits during its start; it is started once more then, so that the student doesn't have to.
 */
export async function startEngine(options: EngineOptions, hostPageHtml: string): Promise<RunningEngine> {
  ensureLocale();
  const browserPath = findBrowser();
  if (!browserPath)
    throw new ShellError('engine', 'no Chromium-family browser was found; VELMORA_BROWSER can name one');
  for (let isRepeated = false; ; isRepeated = true) {
    const engine = await launch(browserPath, options, hostPageHtml);
    try {
      const whenAnswered = Promise.race([engine.browser.send('Browser.getVersion'), engine.whenStartFails]);
      if (!(await within(whenAnswered, START_LIMIT_MS)))
        throw new ShellError('timeout', 'it does not answer');
      await ensureControl(engine);
      return engine;
    } catch (cause) {
      engine.kill();
      // A second browser on the same profile would damage it, so wait until this one has ended. Without a process id, the
      // program could not be run at all.
      if (engine.pid) await engine.close();
      const error = new ShellError('engine', `${browserPath} did not start (${engine.exitReason})`, {
        cause,
      });
      const hasTimedOut = cause instanceof ShellError && cause.kind === 'timeout';
      if (isRepeated || hasTimedOut || !engine.pid) throw error;
      console.warn('the browser is started once more:', error);
    }
  }
}

/**
 * Fails where an administrator has forbidden developer tools. The browser answers there, but refuses access to its windows,
 * and the client would wait for the first one without end.
 */
async function ensureControl({ browser }: RunningEngine): Promise<void> {
  const { targetInfos } = await browser.send('Target.getTargets');
  const windowTarget = targetInfos.find((target: { type: string }) => target.type === 'page');
  if (!windowTarget) return;
  const { sessionId } = await browser.send('Target.attachToTarget', {
    targetId: windowTarget.targetId,
    flatten: true,
  });
  await browser.send('Target.detachFromTarget', { sessionId });
}

async function launch(
  browserPath: string,
  options: EngineOptions,
  hostPageHtml: string,
): Promise<BrowserProcess> {
  prepareProfile(options.profileFolder, mergeRecords(PREFERENCES, options.preferences), options.localState);
  const isRoot = process.getuid?.() === 0;
  const switches = createShellSwitches(
    options.profileFolder,
    !hasDisplay() || options.switches.has('headless'),
    isRoot,
  ).addAll(options.switches);
  // The browser's sandbox stays on wherever the system allows it, whatever switches the client was given.
  if (isRoot) console.warn('Started as root: the browser runs without its sandbox.');
  else switches.remove('no-sandbox');

  // Else docks and task bars of Linux show the browser's name and icon.
  if (process.platform === 'linux') switches.add('class', PRODUCT_NAME);
  const hostServer = await serveHostPage(hostPageHtml);
  switches.addAll(hostServer.switches);
  const child = spawn(findBrowserBinary(browserPath), switches.toArguments(), {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // Ctrl+C in a terminal is for the client alone, which ends the browser when its pages have saved.
    detached: process.platform !== 'win32',
    // Otherwise crash reports of our pages would be stored among those of the student's own browser.
    env: { ...process.env, BREAKPAD_DUMP_LOCATION: crashFolderOf(options.profileFolder) },
  });
  // `VELMORA_WITHOUT_X11` makes windows behave as on Windows and macOS, so that this can be tried on Linux.
  const hasX11 =
    process.platform === 'linux' && !switches.has('headless') && !process.env.VELMORA_WITHOUT_X11;
  // Not awaited here: the connection is made while the browser starts.
  const whenX11Ready = hasX11 ? X11Desktop.open() : Promise.resolve(null);
  const engine = new BrowserProcess(child, switches.has('headless'), hostServer.address, whenX11Ready);
  engine.onGone(() => whenX11Ready.then(x11 => x11?.close()));
  engine.onGone(hostServer.close);
  return engine;
}

/**
 * Gives the browser, and all programs that are started after it, a locale with Chinese letters on Linux. Without one, the
 * browser can't use a profile in a folder with such letters, and dialogs refuse Chinese texts. Containers often have no
 * locale, or name one that isn't installed.
 */
function ensureLocale(): void {
  if (process.platform !== 'linux') return;
  const { stdout } = spawnSync('locale', ['charmap'], { encoding: 'utf8' });
  if (!stdout?.startsWith('UTF-8')) process.env.LC_ALL = 'C.UTF-8';
}

class BrowserProcess extends Connection implements RunningEngine {
  private readonly events = new Events<{ gone: [ProcessGoneDetails] }>();
  private readonly whenGone: Promise<void>;
  readonly whenStartFails: Promise<never>;

  constructor(
    private readonly child: ChildProcess,
    readonly isHeadless: boolean,
    readonly hostAddress: string,
    readonly whenX11Ready: Promise<X11Desktop | null>,
  ) {
    super(child.stdio[3] as Writable, child.stdio[4] as Readable);
    this.whenStartFails = new Promise((_, reject) => child.once('error', reject));
    this.whenStartFails.catch(() => {});
    this.whenGone = new Promise(resolve => {
      child.once('exit', (exitCode, signal) => {
        resolve();
        this.events.emit('gone', toGoneDetails(exitCode, signal));
      });
    });
  }

  get pid(): number {
    return this.child.pid ?? 0;
  }

  /** The exit code, or the signal that has ended the process. */
  get exitReason(): number | string | null {
    return this.child.exitCode ?? this.child.signalCode;
  }

  onGone(listener: (details: ProcessGoneDetails) => void) {
    return this.events.once('gone', listener);
  }

  async close(): Promise<void> {
    if (this.child.exitCode !== null || this.child.signalCode !== null) return;
    this.browser.send('Browser.close').catch(() => {});
    const killTimer = setTimeout(() => this.kill(), CLOSE_LIMIT_MS);
    await this.whenGone;
    clearTimeout(killTimer);
  }

  kill(): void {
    this.child.kill('SIGKILL');
  }
}

function toGoneDetails(exitCode: number | null, signal: NodeJS.Signals | null): ProcessGoneDetails {
  const type = 'Browser';
  if (exitCode === 0) return { reason: 'clean-exit', type, exitCode };
  if (signal === 'SIGKILL' || signal === 'SIGTERM') return { reason: 'killed', type };
  if (signal) return { reason: 'crashed', type };
  return { reason: 'abnormal-exit', type, exitCode: exitCode ?? undefined };
}
