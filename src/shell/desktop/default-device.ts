import type { SoundDeviceKind } from '../../vocabulary/contracts/media';
import { ShellError } from '../tools/errors';
import { runProgram } from './programs';
import { createPactlCall } from './volume';
import { windowsDevices } from './windows/sound';

interface SoundDevice {
  id: string;
  name: string;
}
export interface DefaultDevices {
  list(kind: SoundDeviceKind): Promise<SoundDevice[]>;
  setDefault(kind: SoundDeviceKind, id: string): Promise<void>;
}

const PULSE_NAMES = { audioinput: 'source', audiooutput: 'sink' };

async function runPactl(...args: string[]): Promise<string> {
  const { code, output, error } = await runProgram(createPactlCall(...args));
  if (code !== 0) throw new ShellError('refused', `the sound system: ${error.trim()}`);
  return output;
}

const pulseDevices: DefaultDevices = {
  list: async kind => readDevices(await runPactl('list', `${PULSE_NAMES[kind]}s`)),
  setDefault: async (kind, id) => void (await runPactl(`set-default-${PULSE_NAMES[kind]}`, id)),
};

/** "Name: alsa_output.usb-...", and "Description: USB Headset" in the next line. */
const readDevices = (output: string): SoundDevice[] =>
  Array.from(output.matchAll(/^\tName: (.*)\n\tDescription: (.*)$/gm), ([, id = '', name = '']) => ({
    id,
    name,
  }));

/**
 * The device to which the browser gives this label. It adds an id such as "(046d:0a44)" or "(Bluetooth)" to a device's
 * name, and puts "Communications - " before that of the default device for calls.
 */
export function findDeviceByLabel<Device extends { name: string }>(
  label: string,
  devices: Device[],
): Device | undefined {
  const name = label.replace(/ \((?:[\da-f]{4}:[\da-f]{4}|Bluetooth)\)$/, '');
  return (
    devices.find(device => device.name === label) ??
    devices.find(device => device.name === name) ??
    devices.find(device => name.endsWith(` - ${device.name}`))
  );
}

/** Makes the device with the browser's label the system's default. */
export async function setDefaultDevice(kind: SoundDeviceKind, label: string): Promise<void> {
  const systemDevices = process.platform === 'win32' ? windowsDevices : pulseDevices;
  const device = findDeviceByLabel(label, await systemDevices.list(kind));
  if (!device) throw new ShellError('refused', `the system has no device "${label}"`);
  await systemDevices.setDefault(kind, device.id);
}
