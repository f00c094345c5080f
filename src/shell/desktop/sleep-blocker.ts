import { type ChildProcess, spawn } from 'node:child_process';
import type { StartedPrograms, Unsubscribe } from '../types';
import { isInstalled, type ProgramCall } from './programs';
import { keepDisplayOn } from './windows/power';

const clientPid = String(process.pid);

/** A program that keeps the display on while it runs, and that ends with the client. */
export function findSleepBlocker(): ProgramCall | null {
  if (process.platform === 'darwin') return { program: 'caffeinate', args: ['-d', '-w', clientPid] };
  const waitForClientArgs = ['tail', `--pid=${clientPid}`, '-f', '/dev/null'];
  if (isInstalled('gnome-session-inhibit')) {
    return { program: 'gnome-session-inhibit', args: ['--inhibit', 'idle', ...waitForClientArgs] };
  }
  if (!isInstalled('systemd-inhibit')) return null;
  return {
    program: 'systemd-inhibit',
    args: ['--what=idle', '--who=velmora', '--why=class', ...waitForClientArgs],
  };
}

/** No display goes off so soon after a click, and a class that opens needs the processor. */
const START_DELAY_MS = 5000;

export function blockSleep(programs: StartedPrograms): Unsubscribe {
  if (process.platform === 'win32') return keepDisplayOn();
  const call = findSleepBlocker();
  if (!call) {
    console.warn('the system offers no way to keep the display on');
    return () => {};
  }
  let child: ChildProcess | undefined;
  const timer = setTimeout(() => {
    const env = { ...process.env, ...call.env };
    child = programs.track(spawn(call.program, call.args, { env, windowsHide: true, stdio: 'ignore' }));
    child.once('error', error => console.warn('the display may go off:', error.message));
    child.unref();
  }, START_DELAY_MS).unref();
  return () => {
    clearTimeout(timer);
    child?.kill();
  };
}
