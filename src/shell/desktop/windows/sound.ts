/** Sound on Windows. */
import type { Desktop } from '../../types';
import { type ComObject, IAudioEndpointVolume, IMMDeviceEnumerator } from './objects';

const [OUTPUT, MULTIMEDIA] = [0, 1];

function output(): ComObject {
  using devices = IMMDeviceEnumerator.create();
  using device = IMMDeviceEnumerator.GetDefaultAudioEndpoint(devices, OUTPUT, MULTIMEDIA);
  return IAudioEndpointVolume.of(device);
}

export const windowsVolume: Desktop['volume'] = {
  async get() {
    using volume = output();
    return Math.round(100 * IAudioEndpointVolume.GetMasterVolumeLevelScalar(volume));
  },
  async set(percent) {
    using volume = output();
    IAudioEndpointVolume.SetMasterVolumeLevelScalar(volume, Math.min(100, Math.max(0, percent)) / 100, null);
  },
  async isMuted() {
    using volume = output();
    return IAudioEndpointVolume.GetMute(volume) !== 0;
  },
  async setMuted(on) {
    using volume = output();
    IAudioEndpointVolume.SetMute(volume, Number(on), null);
  },
};
