/** `MediaDevices`: a student's microphones, loudspeakers and cameras, as the browser knows them. */
import { messageOf } from '../../../base/tools/failures';
import type { PagePort } from '../../../shell/page';
import type { mediaRequests, SoundDeviceKind } from '../../../vocabulary/contracts/media';
import { toTypedPort } from '../typed-port';

export interface MediaDeviceRecord {
  deviceId: string;
  deviceName: string;
}

const isMac = () => navigator.userAgent.includes('Macintosh');

export function createMediaDevices(port: PagePort) {
  const { request } = toTypedPort<typeof mediaRequests>(port);
  let devices: MediaDeviceInfo[] | undefined;

  const refreshDevices = async () => {
    devices = await navigator.mediaDevices.enumerateDevices();
  };
  /** The created function lists the devices of a kind. The list is empty before `initSDK`. */
  const createDeviceLister = (kind: MediaDeviceKind) => async (): Promise<MediaDeviceRecord[]> => {
    if (!devices) return [];
    await refreshDevices();
    return devices
      .filter(device => device.kind === kind)
      .map(({ deviceId, label }) => ({ deviceId, deviceName: label }));
  };
  /** The created function makes a device the system's default. It returns "success", or the reason why it has failed. */
  const createDefaultSetter =
    (kind: SoundDeviceKind) =>
    async ({ deviceId }: { deviceId: string }): Promise<string> => {
      // The browser follows the system's default by itself.
      if (isMac() || deviceId === 'default') return 'success';
      const currentDevices = await navigator.mediaDevices.enumerateDevices();
      const device = currentDevices.find(other => other.kind === kind && other.deviceId === deviceId);
      if (!device) return `there is no device "${deviceId}"`;
      return request('mediaDevices_setDefault', kind, device.label).then(() => 'success', messageOf);
    };

  return {
    sdkVersion: 930,
    get hasInit() {
      return devices !== undefined;
    },
    async initSDK(): Promise<true> {
      await refreshDevices();
      return true;
    },
    releaseSDK(): void {
      if (!devices) throw new Error('the media devices have not been started');
      devices = undefined;
    },
    getMicList: createDeviceLister('audioinput'),
    getSpkList: createDeviceLister('audiooutput'),
    getCameraList: createDeviceLister('videoinput'),
    /** The path of an audio worklet, "vumeter". Pages load it as a `file:` address. */
    getProcessorFile: () => String(port.startValues.volumeMeterPath),
    /** Per cent. 0 while the sound is off, or if the volume can't be read. */
    getVolume: async () => (await request('mediaDevices_getVolume')) ?? 0,
    setDefaultMic: createDefaultSetter('audioinput'),
    setDefaultSpk: createDefaultSetter('audiooutput'),
  };
}
