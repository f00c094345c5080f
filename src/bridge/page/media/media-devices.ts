/** `MediaDevices`: a student's microphones, loudspeakers and cameras, as the browser knows them. */
import type { PagePort } from '../../../shell/page';
import type { mediaRequests } from '../../../vocabulary/contracts/media';
import { typedPort } from '../typed-port';
import { registerVolumeMeter } from './volume-meter';

export interface MediaDeviceRecord {
  deviceId: string;
  deviceName: string;
}

const isMac = () => navigator.userAgent.includes('Macintosh');

export function createMediaDevices(port: PagePort) {
  const { request } = typedPort<typeof mediaRequests>(port);
  let devices: MediaDeviceInfo[] | undefined;
  let meter = '';

  const look = async () => {
    devices = await navigator.mediaDevices.enumerateDevices();
  };
  /** Lists the devices of a kind. The list is empty before `initSDK`. */
  const listOf = (kind: MediaDeviceKind) => async (): Promise<MediaDeviceRecord[]> => {
    if (!devices) return [];
    await look();
    return devices
      .filter(device => device.kind === kind)
      .map(({ deviceId, label }) => ({ deviceId, deviceName: label }));
  };
  /** Only the system itself can change its defaults. A page that wants another device opens that one. */
  const setDefault = async (_device: { deviceId: string }) =>
    isMac() ? 'success' : 'the system keeps its default device';

  return {
    sdkVersion: 930,
    get hasInit() {
      return devices !== undefined;
    },
    async initSDK(): Promise<true> {
      await look();
      return true;
    },
    releaseSDK(): void {
      if (!devices) throw new Error('the media devices have not been started');
      devices = undefined;
    },
    getMicList: listOf('audioinput'),
    getSpkList: listOf('audiooutput'),
    getCameraList: listOf('videoinput'),
    /** The address of an audio worklet, "vumeter". */
    getProcessorFile(): string {
      meter ||= URL.createObjectURL(new Blob([`(${registerVolumeMeter})()`], { type: 'text/javascript' }));
      return meter;
    },
    /** Per cent. 0 while the sound is off, or if the volume can't be read. */
    getVolume: async () => (await request('mediaDevices_getVolume')) ?? 0,
    setDefaultMic: setDefault,
    setDefaultSpk: setDefault,
  };
}
