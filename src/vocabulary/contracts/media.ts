import { channelsFor, prefixed } from './channel';

const { request } = channelsFor('calling');
const filing = channelsFor('filing');

/** Requests that a page's players and media devices can't fulfil inside the page. */
export const mediaRequests = {
  /** Null where the system doesn't report its volume. */
  ...prefixed('mediaDevices_', { getVolume: request<() => number | null>() }),
  /** Saves a picture, given as a data URL, to the path. */
  player_savePicture: filing.request<(picture: string, path: string) => void>({
    changes: (_picture, path) => [path],
  }),
};
