import { ShellError } from '../tools/errors';
import type { Desktop } from '../types';
import { appleScript, isInstalled, type ProgramCall, runProgram } from './programs';

/** The commands of one sound system; each prints a text that `Volume` reads. */
interface SoundSystem {
  get(): ProgramCall;
  set(percent: number): ProgramCall;
  getMuted(): ProgramCall;
  setMuted(on: boolean): ProgramCall;
}

const MAC: SoundSystem = {
  get: () => appleScript('return output volume of (get volume settings)'),
  set: percent => appleScript('set volume output volume ((item 1 of argv) as integer)', String(percent)),
  getMuted: () => appleScript('return output muted of (get volume settings)'),
  setMuted: on => appleScript(`set volume output muted ${on}`),
};

const SINK = '@DEFAULT_SINK@';
export const pactl = (...args: string[]): ProgramCall => ({ program: 'pactl', args, env: { LC_ALL: 'C' } });
const PULSE: SoundSystem = {
  get: () => pactl('get-sink-volume', SINK),
  set: percent => pactl('set-sink-volume', SINK, `${percent}%`),
  getMuted: () => pactl('get-sink-mute', SINK),
  setMuted: on => pactl('set-sink-mute', SINK, on ? '1' : '0'),
};

const amixer = (...args: string[]): ProgramCall => ({ program: 'amixer', args, env: { LC_ALL: 'C' } });
const ALSA: SoundSystem = {
  get: () => amixer('get', 'Master'),
  set: percent => amixer('set', 'Master', `${percent}%`),
  getMuted: () => amixer('get', 'Master'),
  setMuted: on => amixer('set', 'Master', on ? 'mute' : 'unmute'),
};

export function soundSystem(): SoundSystem | null {
  if (process.platform === 'darwin') return MAC;
  if (isInstalled('pactl')) return PULSE;
  return isInstalled('amixer') ? ALSA : null;
}

/** Volume of the system's output, 0 to 100. Without a sound system it is always 0, and setting it does nothing. */
export class Volume implements NonNullable<Desktop['volume']> {
  async get(): Promise<number> {
    return readPercent(await this.runCommand(system => system.get()));
  }

  async set(percent: number): Promise<void> {
    const rounded = Math.round(Math.min(100, Math.max(0, percent)));
    await this.runCommand(system => system.set(rounded));
  }

  async isMuted(): Promise<boolean> {
    return readMuted(await this.runCommand(system => system.getMuted()));
  }

  async setMuted(on: boolean): Promise<void> {
    await this.runCommand(system => system.setMuted(on));
  }

  private async runCommand(getCommand: (system: SoundSystem) => ProgramCall): Promise<string> {
    const system = soundSystem();
    if (!system) {
      console.warn('there is no sound system whose volume could be read or set');
      return '0';
    }
    const { code, output, error } = await runProgram(getCommand(system));
    if (code !== 0) throw new ShellError('refused', `the system's volume: ${error.trim()}`);
    return output;
  }
}

/** "Volume: front-left: 32768 /  50% / ...", "[50%] [on]" or the number alone. */
export const readPercent = (output: string): number =>
  Number((/(\d+)%/.exec(output) ?? /(\d+)/.exec(output))?.[1] ?? 0);

/** "Mute: yes", "[50%] [off]" or "true". */
export const readMuted = (output: string): boolean => /\byes\b|\[off\]|\btrue\b/i.test(output);
