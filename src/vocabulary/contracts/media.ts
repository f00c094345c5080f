import { channelsFor, prefixed } from './channel';

const { request } = channelsFor('calling');
const filing = channelsFor('filing');

/** What players and media devices are asked for outside the page. */
export const mediaRequests = {
  /** Null where the system does not tell. */
  ...prefixed('mediaDevices_', { getVolume: request<() => number | null>() }),
  /** A data URL, and the file that it becomes. */
  player_savePicture: filing.request<(picture: string, path: string) => void>({
    changes: (_picture, path) => [path],
  }),
};
