import { channelsFor, prefixed } from './channel';

const { request } = channelsFor('calling');
const controlling = channelsFor('controlling');
const filing = channelsFor('filing');

/** Microphones and loudspeakers, as browsers name them. */
export type SoundDeviceKind = 'audioinput' | 'audiooutput';

/** Requests that a page's players and media devices can't fulfil inside the page. */
export const mediaRequests = {
  ...prefixed('mediaDevices_', {
    /** Null where the system doesn't report its volume. */
    getVolume: request<() => number | null>(),
    /** Makes the device with this label the system's default. */
    setDefault: controlling.request<(kind: SoundDeviceKind, label: string) => void>(),
  }),
  /** The id of the process in which the page's players run. The client notes it (`PLAYER_PIDS`). */
  player_getProcessId: request<() => number>(),
  /** Saves a picture, given as a data URL, to the path. */
  player_savePicture: filing.request<(picture: string, path: string) => void>({
    changes: (_picture, path) => [path],
  }),
};
