import { type ChildProcess, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { Events, type Unsubscribe } from '../../vocabulary/emitter';
import type { Power, PowerEvents, StartedPrograms } from '../types';
import { isInstalled, type ProgramCall, runProgram } from './programs';

type PowerEvent = keyof PowerEvents;

interface Watcher extends ProgramCall {
  /** The event that a line of its output reports. */
  readEvent(line: string): PowerEvent | undefined;
}

const EVENT_NAMES: readonly string[] = ['suspend', 'resume', 'lock-screen', 'unlock-screen'];
const readEvent = (line: string) => EVENT_NAMES.find(name => name === line.trim()) as PowerEvent | undefined;

const MAC_SCRIPT = `
ObjC.import('AppKit');
const writeLine = text => $.NSFileHandle.fileHandleWithStandardOutput.writeData($(text + '\\n').dataUsingEncoding(4));
const on = (center, name, text) => center.addObserverForNameObjectQueueUsingBlock(name, null, null, () => writeLine(text));
const workspace = $.NSWorkspace.sharedWorkspace.notificationCenter;
const everywhere = $.NSDistributedNotificationCenter.defaultCenter;
on(workspace, 'NSWorkspaceWillSleepNotification', 'suspend');
on(workspace, 'NSWorkspaceDidWakeNotification', 'resume');
on(everywhere, 'com.apple.screenIsLocked', 'lock-screen');
on(everywhere, 'com.apple.screenIsUnlocked', 'unlock-screen');
$.NSRunLoop.currentRunLoop.run;`;

const LOGIN_SERVICE = 'org.freedesktop.login1';

/** "... org.freedesktop.login1.Manager.PrepareForSleep (true,)", "... LockedHint': <true>" */
export function readLoginLine(line: string): PowerEvent | undefined {
  const sleepFlag = /\.PrepareForSleep \((true|false),?\)/.exec(line)?.[1];
  if (sleepFlag) return sleepFlag === 'true' ? 'suspend' : 'resume';
  const lockFlag = /'LockedHint': <(true|false)>/.exec(line)?.[1];
  if (!lockFlag) return undefined;
  return lockFlag === 'true' ? 'lock-screen' : 'unlock-screen';
}

export function findPowerWatcher(): Watcher | null {
  if (process.platform === 'darwin') {
    return { program: 'osascript', args: ['-l', 'JavaScript', '-e', MAC_SCRIPT], readEvent };
  }
  if (!isInstalled('gdbus')) return null;
  return {
    program: 'gdbus',
    args: ['monitor', '--system', '--dest', LOGIN_SERVICE],
    readEvent: readLoginLine,
  };
}

/** Reports when the system sleeps or is locked. Watches the system only once there is a listener. */
export class ShellPower extends Events<PowerEvents> implements Power {
  private watcherProcess: ChildProcess | null = null;

  constructor(private readonly programs: StartedPrograms) {
    super();
  }

  override on<K extends PowerEvent>(event: K, listener: (...args: PowerEvents[K]) => void): Unsubscribe {
    this.watch();
    return super.on(event, listener);
  }

  private watch(): void {
    if (this.watcherProcess) return;
    const watcher = findPowerWatcher();
    if (!watcher) {
      console.warn('the system does not tell when it sleeps or is locked');
      return;
    }
    const env = { ...process.env, ...watcher.env };
    const child = spawn(watcher.program, watcher.args, {
      env,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    this.watcherProcess = this.programs.track(child);
    child.once('error', error =>
      console.warn('sleep and lock of the system are not noticed:', error.message),
    );
    createInterface({ input: child.stdout }).on('line', line => {
      const event = watcher.readEvent(line);
      if (event) this.emit(event);
    });
    // The watcher doesn't keep the client's process alive, and is killed when the client exits.
    child.unref();
    (child.stdout as unknown as { unref?(): void }).unref?.();
    process.once('exit', () => child.kill());
  }

  /** 0 where the system does not tell. */
  async getIdleSeconds(): Promise<number> {
    const reader = findIdleTimeReader();
    if (!reader) return 0;
    const { code, output } = await runProgram(reader.call);
    return code === 0 ? reader.read(output) : 0;
  }
}

export function findIdleTimeReader(): { call: ProgramCall; read(output: string): number } | null {
  const readNumber = (output: string) => Number(/\d+/.exec(output.replace(/^.*\buint64\b/, ''))?.[0] ?? 0);
  const toSeconds = (output: string) => Math.floor(readNumber(output) / 1000);
  if (process.platform === 'darwin') {
    const read = (output: string) => Math.floor(Number(/"HIDIdleTime" = (\d+)/.exec(output)?.[1] ?? 0) / 1e9);
    return { call: { program: 'ioreg', args: ['-c', 'IOHIDSystem', '-d', '4'] }, read };
  }
  if (isInstalled('xprintidle')) return { call: { program: 'xprintidle', args: [] }, read: toSeconds };
  if (!isInstalled('gdbus') || !process.env.DBUS_SESSION_BUS_ADDRESS) return null;
  const monitorName = 'org.gnome.Mutter.IdleMonitor';
  const objectPath = '/org/gnome/Mutter/IdleMonitor/Core';
  const args = [
    'call',
    '--session',
    '--dest',
    monitorName,
    '--object-path',
    objectPath,
    '--method',
    `${monitorName}.GetIdletime`,
  ];
  return { call: { program: 'gdbus', args }, read: toSeconds };
}
