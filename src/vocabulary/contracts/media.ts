import { channelsFor, prefixed } from './channel';

const { request } = channelsFor('calling');
const filing = channelsFor('filing');

/** What players and media devices are asked for outside the page. */
export const mediaRequests = {
  ...prefixed('mediaDevices_', { getVolume: request<() => number>() }),
  /** A data URL, and the file that it becomes. */
  player_savePicture: filing.request<(picture: string, path: string) => void>({
    changes: (_picture, path) => [path],
  }),
};
