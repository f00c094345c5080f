import { ShellError } from '../tools/errors';
import type { Desktop } from '../types';
import { createAppleScriptCall, isInstalled, type ProgramCall, runProgram } from './programs';

/** The program calls of one sound system. `Volume` reads what the programs print. */
interface SoundSystem {
  volumeQuery(): ProgramCall;
  volumeChange(percent: number): ProgramCall;
  muteQuery(): ProgramCall;
  muteChange(isMuted: boolean): ProgramCall;
}

const MAC: SoundSystem = {
  volumeQuery: () => createAppleScriptCall('return output volume of (get volume settings)'),
  volumeChange: percent =>
    createAppleScriptCall('set volume output volume ((item 1 of argv) as integer)', String(percent)),
  muteQuery: () => createAppleScriptCall('return output muted of (get volume settings)'),
  muteChange: isMuted => createAppleScriptCall(`set volume output muted ${isMuted}`),
};

const SINK = '@DEFAULT_SINK@';
export const createPactlCall = (...args: string[]): ProgramCall => ({
  program: 'pactl',
  args,
  env: { LC_ALL: 'C' },
});
const PULSE: SoundSystem = {
  volumeQuery: () => createPactlCall('get-sink-volume', SINK),
  volumeChange: percent => createPactlCall('set-sink-volume', SINK, `${percent}%`),
  muteQuery: () => createPactlCall('get-sink-mute', SINK),
  muteChange: isMuted => createPactlCall('set-sink-mute', SINK, isMuted ? '1' : '0'),
};

const createAmixerCall = (...args: string[]): ProgramCall => ({
  program: 'amixer',
  args,
  env: { LC_ALL: 'C' },
});
const ALSA: SoundSystem = {
  volumeQuery: () => createAmixerCall('get', 'Master'),
  volumeChange: percent => createAmixerCall('set', 'Master', `${percent}%`),
  muteQuery: () => createAmixerCall('get', 'Master'),
  muteChange: isMuted => createAmixerCall('set', 'Master', isMuted ? 'mute' : 'unmute'),
};

export function findSoundSystem(): SoundSystem | null {
  if (process.platform === 'darwin') return MAC;
  if (isInstalled('pactl')) return PULSE;
  return isInstalled('amixer') ? ALSA : null;
}

/** Volume of the system's output, 0 to 100. Without a sound system it is always 0, and setting it does nothing. */
export class Volume implements NonNullable<Desktop['volume']> {
  async get(): Promise<number> {
    return readPercent(await this.runCall(system => system.volumeQuery()));
  }

  async set(percent: number): Promise<void> {
    const rounded = Math.round(Math.min(100, Math.max(0, percent)));
    await this.runCall(system => system.volumeChange(rounded));
  }

  async isMuted(): Promise<boolean> {
    return readMuted(await this.runCall(system => system.muteQuery()));
  }

  async setMuted(isMuted: boolean): Promise<void> {
    await this.runCall(system => system.muteChange(isMuted));
  }

  private async runCall(getCall: (system: SoundSystem) => ProgramCall): Promise<string> {
    const system = findSoundSystem();
    if (!system) {
      console.warn('there is no sound system whose volume could be read or set');
      return '0';
    }
    const { code, output, error } = await runProgram(getCall(system));
    if (code !== 0) throw new ShellError('refused', `the system's volume: ${error.trim()}`);
    return output;
  }
}

/** "Volume: front-left: 32768 /  50% / ...", "[50%] [on]" or the number alone. */
export const readPercent = (output: string): number =>
  Number((/(\d+)%/.exec(output) ?? /(\d+)/.exec(output))?.[1] ?? 0);

/** "Mute: yes", "[50%] [off]" or "true". */
export const readMuted = (output: string): boolean => /\byes\b|\[off\]|\btrue\b/i.test(output);
