import { ShellError } from '../tools/errors';
import type { Desktop } from '../types';
import { appleScript, isInstalled, type ProgramCall, powershell, runProgram } from './programs';

/** The commands of one sound system; each prints a text that `Volume` reads. */
interface SoundSystem {
  get(): ProgramCall;
  set(percent: number): ProgramCall;
  isMuted(): ProgramCall;
  setMuted(on: boolean): ProgramCall;
}

const MAC: SoundSystem = {
  get: () => appleScript('return output volume of (get volume settings)'),
  set: percent => appleScript('set volume output volume ((item 1 of argv) as integer)', String(percent)),
  isMuted: () => appleScript('return output muted of (get volume settings)'),
  setMuted: on => appleScript(`set volume output muted ${on}`),
};

const SINK = '@DEFAULT_SINK@';
const pactl = (...args: string[]): ProgramCall => ({ program: 'pactl', args, env: { LC_ALL: 'C' } });
const PULSE: SoundSystem = {
  get: () => pactl('get-sink-volume', SINK),
  set: percent => pactl('set-sink-volume', SINK, `${percent}%`),
  isMuted: () => pactl('get-sink-mute', SINK),
  setMuted: on => pactl('set-sink-mute', SINK, on ? '1' : '0'),
};

const amixer = (...args: string[]): ProgramCall => ({ program: 'amixer', args, env: { LC_ALL: 'C' } });
const ALSA: SoundSystem = {
  get: () => amixer('get', 'Master'),
  set: percent => amixer('set', 'Master', `${percent}%`),
  isMuted: () => amixer('get', 'Master'),
  setMuted: on => amixer('set', 'Master', on ? 'mute' : 'unmute'),
};

/**
 * C# declarations of the system's sound interfaces. Their methods are called by position, so those that aren't used
 * (`a`, `b`, ...) must be declared as well.
 */
const WINDOWS_SOUND = `
using System; using System.Runtime.InteropServices;
[Guid("5CDF2C82-841E-4546-9722-0CF74078229A"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IVolume { int a(); int b(); int c(); int d(); int SetLevel(float level, ref Guid context); int e(); int GetLevel(out float level); int f(); int g(); int h(); int i(); int SetMute([MarshalAs(UnmanagedType.Bool)] bool mute, ref Guid context); int GetMute([MarshalAs(UnmanagedType.Bool)] out bool mute); }
[Guid("D666063F-1587-4E43-81F1-B948E807363F"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IDevice { int Activate(ref Guid id, int context, IntPtr parameters, [MarshalAs(UnmanagedType.IUnknown)] out object found); }
[Guid("A95664D2-9614-4F35-A746-DE8DB63617E6"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IDevices { int a(); int GetDefault(int flow, int role, out IDevice device); }
[ComImport, Guid("BCDE0395-E52F-467C-8E3D-C4579291692E")] class Devices { }
public class Sound {
  static IVolume Out() { IDevice device; object found; var id = typeof(IVolume).GUID;
    Marshal.ThrowExceptionForHR(((IDevices)new Devices()).GetDefault(0, 1, out device));
    Marshal.ThrowExceptionForHR(device.Activate(ref id, 23, IntPtr.Zero, out found)); return (IVolume)found; }
  public static int Level { get { float v; Out().GetLevel(out v); return (int)Math.Round(v * 100); } set { var c = Guid.Empty; Out().SetLevel(value / 100f, ref c); } }
  public static bool Mute { get { bool v; Out().GetMute(out v); return v; } set { var c = Guid.Empty; Out().SetMute(value, ref c); } }
}`;
const windowsSound = (script: string): ProgramCall =>
  powershell(`Add-Type -TypeDefinition $env:SOUND_CODE; ${script}`, { SOUND_CODE: WINDOWS_SOUND });
const WINDOWS: SoundSystem = {
  get: () => windowsSound('[Sound]::Level'),
  set: percent => windowsSound(`[Sound]::Level = ${Math.round(percent)}`),
  isMuted: () => windowsSound('[Sound]::Mute'),
  setMuted: on => windowsSound(`[Sound]::Mute = $${on}`),
};

export function soundSystem(): SoundSystem | null {
  if (process.platform === 'win32') return WINDOWS;
  if (process.platform === 'darwin') return MAC;
  if (isInstalled('pactl')) return PULSE;
  return isInstalled('amixer') ? ALSA : null;
}

/** Volume of the system's output, 0 to 100. Without a sound system it is always 0, and setting it does nothing. */
export class Volume implements NonNullable<Desktop['volume']> {
  async get(): Promise<number> {
    return readPercent(await this.ask(system => system.get()));
  }

  async set(percent: number): Promise<void> {
    const whole = Math.round(Math.min(100, Math.max(0, percent)));
    await this.ask(system => system.set(whole));
  }

  async isMuted(): Promise<boolean> {
    return readMuted(await this.ask(system => system.isMuted()));
  }

  async setMuted(on: boolean): Promise<void> {
    await this.ask(system => system.setMuted(on));
  }

  private async ask(choose: (system: SoundSystem) => ProgramCall): Promise<string> {
    const system = soundSystem();
    if (!system) {
      console.warn('there is no sound system whose volume could be read or set');
      return '0';
    }
    const { code, output, error } = await runProgram(choose(system));
    if (code !== 0) throw new ShellError('refused', `the system's volume: ${error.trim()}`);
    return output;
  }
}

/** "Volume: front-left: 32768 /  50% / ...", "[50%] [on]" or the number alone. */
export const readPercent = (output: string): number =>
  Number((/(\d+)%/.exec(output) ?? /(\d+)/.exec(output))?.[1] ?? 0);

/** "Mute: yes", "[50%] [off]" or "true". */
export const readMuted = (output: string): boolean => /\byes\b|\[off\]|\btrue\b/i.test(output);
