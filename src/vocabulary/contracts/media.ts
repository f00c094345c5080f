import { askedBy, prefixed } from './channel';

const { request } = askedBy('service');

/** What media devices are asked for outside the page. */
export const mediaRequests = prefixed('mediaDevices_', { getVolume: request<() => number>() });
