import { basename, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Events } from '../../vocabulary/emitter';
import { Switches } from '../engine/command-line-switches';
import { crashFolderOf, watchHelperProcesses } from '../engine/crashed-helpers';
import { hasDisplay } from '../engine/display';
import type { RunningEngine, StartEngine } from '../engine/engine-start';
import { isTooOld } from '../engine/find-browser';
import { ShellError } from '../tools/errors';
import { isInNetwork } from '../tools/in-network';
import type {
  Application,
  ApplicationEvents,
  FolderName,
  MenuItem,
  ProcessGoneDetails,
  ProcessMetric,
} from '../types';
import { PreventableEnd } from '../windows/preventable-end';
import { ChildProcesses } from './child-processes';
import { noteEngineVersion, readEngineVersion } from './engine-version';
import { ProcessMetrics } from './metrics';
import { isProfileInUse, waitForFreeProfile } from './profile-in-use';
import { scheduleRelaunch, waitForPredecessor } from './relaunch';
import { registerSchemeHandler } from './scheme-handler';
import { SingleInstance } from './single-instance';
import { findEngineCacheFolder, findFolder } from './system-folders';

/** What the application needs of the other parts of the shell. */
export interface ApplicationParts {
  startEngine: StartEngine;
  /** Asked right before the engine starts. */
  readEngineSettings(): Promise<{
    switches: Iterable<readonly [name: string, value: string]>;
    preferences: Record<string, unknown>;
    localState: Record<string, unknown>;
  }>;
  /** Connects network context and windows to the engine; `ready` waits for that. */
  attach(engine: RunningEngine): Promise<void>;
  /** Asks every window to close; false when one of them stays open. */
  closeWindows(): Promise<boolean>;
}

const SHELL_VERSION = '1.0.0';
const QUIT_WAIT_LIMIT_MS = 2000;

/**
 * Views need processes of their own, which this switch would take from them. The client sets it for an older engine,
 * where it only saved memory.
 */
const HARMFUL_SWITCHES = new Set(['disable-site-isolation-trials']);

export class ShellApplication extends Events<ApplicationEvents> implements Application {
  readonly isPackaged = !/^(node|tsx)(\.exe)?$/i.test(basename(process.execPath));
  readonly argv: readonly string[] = process.argv;
  readonly execPath = process.execPath;
  readonly children = new ChildProcesses();
  isReady = false;
  appUserModelId = '';

  private name = 'velmora';
  private readonly folders = new Map<FolderName, string>();
  private readonly switches = new Switches();
  private isOnlyInstance: boolean | undefined;
  private parts: ApplicationParts | null = null;
  private engine: RunningEngine | null = null;
  private readonly processMetrics = new ProcessMetrics();
  private whenStarted: Promise<void> | null = null;
  private quitAttempt: Promise<void> | null = null;
  private isEnding = false;
  private lateStartArgv: string[] | undefined;

  /** Called once, by the shell that the application is a part of. */
  connect(parts: ApplicationParts): void {
    this.parts = parts;
  }

  readonly versions = {
    shell: SHELL_VERSION,
    node: process.versions.node,
    get chromium(): string {
      return readEngineVersion();
    },
  };

  setName(name: string): void {
    this.name = name;
  }

  getPath(folder: FolderName): string {
    const customPath = this.folders.get(folder);
    if (customPath !== undefined) return customPath;
    return folder === 'userData' ? join(this.getPath('appData'), this.name) : findFolder(folder);
  }

  setPath(folder: FolderName, path: string): void {
    this.folders.set(folder, path);
  }

  /** The engine's own folder. */
  get profileFolder(): string {
    return join(this.getPath('userData'), 'engine');
  }

  get crashFolder(): string {
    return crashFolderOf(this.profileFolder);
  }

  get cacheFolder(): string {
    return findEngineCacheFolder(this.profileFolder);
  }

  requestSingleInstanceLock(): boolean {
    this.isOnlyInstance ??= this.takeLock();
    return this.isOnlyInstance;
  }

  private takeLock(): boolean {
    waitForPredecessor();
    const instance = new SingleInstance(join(this.getPath('userData'), 'instance'));
    try {
      const hasLock = instance.acquire(this.argv) || instance.takeOver();
      if (hasLock) instance.listen(argv => this.onSecondStart(argv));
      return hasLock;
    } catch (error) {
      // The lock can't be written, as on a full disk. The client starts anyway, unless another browser uses the
      // profile: two of them would damage it.
      const isAlone = !isProfileInUse(this.profileFolder);
      console.error('the lock against a second client cannot be written:', { isAlone }, error);
      return isAlone;
    }
  }

  /**
   * A start that comes while this client is quitting opens a new client afterwards. If quitting is prevented, it
   * counts as an ordinary second start.
   */
  private onSecondStart(argv: string[]): void {
    if (this.quitAttempt) this.lateStartArgv = argv;
    else this.emit('second-instance', argv);
  }

  appendSwitch(name: string, value = ''): void {
    if (this.whenStarted) console.warn(`the engine switch "${name}" comes too late and has no effect`);
    this.switches.add(name, value);
  }

  start(preparation?: Promise<unknown>): Promise<void> {
    this.whenStarted ??= this.startOnce(preparation);
    return this.whenStarted;
  }

  private async startOnce(preparation?: Promise<unknown>): Promise<void> {
    await preparation;
    if (!this.parts) throw new Error('the application belongs to no shell');
    // An installed client that nobody sees, as after a start by a timer, would keep later starts from opening a window.
    if (this.isPackaged && !hasDisplay() && !process.env.VELMORA_HEADLESS)
      throw new ShellError('engine', 'there is no display for its windows');
    this.quitOnSignals();
    // The terminal that the client was started from may close. Later output is lost then, but must not end the
    // client.
    for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
    const settings = await this.parts.readEngineSettings();
    const harmlessSwitches = [...this.switches].filter(([name]) => !HARMFUL_SWITCHES.has(name));
    const switches = new Switches().addAll(harmlessSwitches).addAll(settings.switches);
    switches.add('disk-cache-dir', this.cacheFolder);
    await waitForFreeProfile(this.profileFolder);
    watchHelperProcesses(this.crashFolder, type =>
      this.emit('child-process-gone', { reason: 'crashed', type }),
    );
    const { preferences, localState } = settings;
    const engine = await this.parts.startEngine({
      profileFolder: this.profileFolder,
      switches: new Map(switches),
      preferences,
      localState,
    });
    this.engine = engine;
    engine.onGone(details => void this.onEngineGone(details));
    const { product } = await engine.browser.send('Browser.getVersion');
    noteEngineVersion(product);
    if (isTooOld(readEngineVersion())) throw new ShellError('engine', `${product} is too old`);
    await this.parts.attach(engine);
    // `ready` starts much work, so it comes in a later turn than the engine's last answers.
    await nextTurn();
    this.isReady = true;
    this.emit('ready');
  }

  get isQuitting(): boolean {
    return this.quitAttempt !== null;
  }

  quit(): void {
    this.quitAttempt ??= this.quitInOrder()
      .catch(error => {
        console.error('quitting in good order failed:', error);
        this.exit(1);
      })
      .finally(() => {
        this.quitAttempt = null;
        if (this.lateStartArgv) this.emit('second-instance', this.lateStartArgv);
        this.lateStartArgv = undefined;
      });
  }

  private async quitInOrder(): Promise<void> {
    if (!(await this.askListeners('before-quit'))) return;
    if (this.isReady && !(await this.parts?.closeWindows())) return;
    if (!(await this.askListeners('will-quit'))) return;
    await this.closeAndExit(Number(process.exitCode ?? 0));
  }

  /** False when a listener keeps the client open. */
  private async askListeners(eventName: 'before-quit' | 'will-quit'): Promise<boolean> {
    const quitEvent = new PreventableEnd();
    this.emit(eventName, quitEvent);
    if (quitEvent.hasWork) await quitEvent.whenWorkDone(QUIT_WAIT_LIMIT_MS);
    return !quitEvent.isPrevented;
  }

  private async closeAndExit(exitCode: number): Promise<void> {
    this.isEnding = true;
    await this.engine?.close();
    this.emit('quit', exitCode);
    if (this.lateStartArgv) this.relaunch({ args: this.toRelaunchArguments(this.lateStartArgv) });
    endProcess(exitCode);
  }

  /** Ends at once. The engine sees its pipe end, writes cookies and storage, and ends too. */
  exit(code = 0): void {
    this.isEnding = true;
    endProcess(code);
  }

  relaunch({ args = this.toRelaunchArguments(this.argv) }: { args?: string[] } = {}): void {
    scheduleRelaunch(args);
  }

  /** An installed program contains its script, whose path is no argument then. */
  private toRelaunchArguments([, script = '', ...args]: readonly string[]): string[] {
    return this.isPackaged ? args : [script, ...args];
  }

  /** Without its engine the client shows nothing and can't get its windows back: it saves its work and ends. */
  private async onEngineGone(details: ProcessGoneDetails): Promise<void> {
    if (this.isEnding) return;
    // A log-out or Ctrl+C ends the browser too, in good order, and the client may be quitting already.
    const isUnexpected = details.reason !== 'clean-exit';
    if (isUnexpected) {
      console.error('the browser engine has gone, the client ends:', details);
      this.emit('child-process-gone', details);
    }
    await this.quitAttempt;
    if (this.isEnding) return;
    this.quitAttempt = this.endWithoutEngine(isUnexpected);
  }

  /** Listeners save what they have; none of them can keep the client open. */
  private async endWithoutEngine(isUnexpected: boolean): Promise<void> {
    await this.askListeners('before-quit');
    await this.askListeners('will-quit');
    await this.closeAndExit(isUnexpected ? 1 : 0);
  }

  /** A log-out or Ctrl+C quits like the user does; asked twice, the client ends at once. */
  private quitOnSignals(): void {
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
      process.on(signal, () => (this.quitAttempt ? this.exit(1) : this.quit()));
    }
  }

  setAsDefaultProtocolClient(scheme: string): boolean {
    return registerSchemeHandler(scheme, this.name, [this.execPath, ...this.getScriptArguments()]);
  }

  /** The arguments after the program's path with which this client can be started again. */
  private getScriptArguments(): string[] {
    return this.isPackaged ? [] : [...process.execArgv, ...this.argv.slice(1, 2)];
  }

  setAppUserModelId(id: string): void {
    this.appUserModelId = id;
  }

  setMenu(_menu: MenuItem[] | null): void {}

  metrics(): Promise<ProcessMetric[]> {
    return this.processMetrics.read(this.engine);
  }

  isOnline(): boolean {
    return isInNetwork();
  }
}

/**
 * `process.exit` waits for name lookups that are still running, up to ten seconds where no name server answers. A new
 * client couldn't start until then. So after the exit listeners, such a process kills itself.
 */
function endProcess(code: number): never {
  process.once('exit', () => {
    if (process.getActiveResourcesInfo().includes('GetAddrInfoReqWrap')) process.kill(process.pid, 'SIGKILL');
  });
  process.exit(code);
}
