/** Sound on Windows: the volume, and the default devices. */
import { ShellError } from '../../tools/errors';
import type { Desktop } from '../../types';
import type { DefaultDevices } from '../default-device';
import { createWindowsApiCall, runProgram } from '../programs';
import { loadKoffi } from './native';
import {
  type ComObject,
  IAudioEndpointVolume,
  IMMDevice,
  IMMDeviceCollection,
  IMMDeviceEnumerator,
  IPropertyStore,
  parseGuid,
  takeText,
} from './objects';

const FLOWS = { audiooutput: 0, audioinput: 1 };
const MULTIMEDIA_ROLE = 1;
const ACTIVE_DEVICES = 1;
const READ_ACCESS = 0;

function openOutputVolume(): ComObject {
  using devices = IMMDeviceEnumerator.create();
  using device = IMMDeviceEnumerator.GetDefaultAudioEndpoint(devices, FLOWS.audiooutput, MULTIMEDIA_ROLE);
  return IAudioEndpointVolume.of(device);
}

export const windowsVolume: Desktop['volume'] = {
  async get() {
    using volume = openOutputVolume();
    return Math.round(100 * IAudioEndpointVolume.GetMasterVolumeLevelScalar(volume));
  },
  async set(percent) {
    using volume = openOutputVolume();
    IAudioEndpointVolume.SetMasterVolumeLevelScalar(volume, Math.min(100, Math.max(0, percent)) / 100, null);
  },
  async isMuted() {
    using volume = openOutputVolume();
    return IAudioEndpointVolume.GetMute(volume) !== 0;
  },
  async setMuted(isMuted) {
    using volume = openOutputVolume();
    IAudioEndpointVolume.SetMute(volume, Number(isMuted), null);
  },
};

/** "PKEY_Device_FriendlyName" in the header files. */
const createNameKey = () =>
  Buffer.concat([parseGuid('A45C254E-DF1C-4EFD-8020-67D146A850E0'), Buffer.from([14, 0, 0, 0])]);

function nameOf(device: ComObject): string {
  using properties = IMMDevice.OpenPropertyStore(device, READ_ACCESS);
  const value = Buffer.alloc(24);
  IPropertyStore.GetValue(properties, createNameKey(), value);
  const name = loadKoffi().decode(value, 8, 'void *');
  return name ? takeText(name) : '';
}

export const windowsDevices: DefaultDevices = {
  async list(kind) {
    using enumerator = IMMDeviceEnumerator.create();
    using devices = IMMDeviceEnumerator.EnumAudioEndpoints(enumerator, FLOWS[kind], ACTIVE_DEVICES);
    return Array.from({ length: IMMDeviceCollection.GetCount(devices) }, (_, index) => {
      using device = IMMDeviceCollection.Item(devices, index);
      return { id: IMMDevice.GetId(device), name: nameOf(device) };
    });
  },
  async setDefault(_kind, id) {
    const { code, error } = await runProgram(createWindowsApiCall('setDefaultDevice', id));
    if (code !== 0) throw new ShellError('refused', `the default device stays: ${error}`);
  },
};
