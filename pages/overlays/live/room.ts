/** The classroom as this page of it sees it. */
import { findHost } from '../../room/kernel/host';
import { createRoom } from '../../room/room';

export const room = createRoom(findHost());
export const { host } = room;
export const isSitRoom43 = Boolean(room.data.isSitRoom43?.());
