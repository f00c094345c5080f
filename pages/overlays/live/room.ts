/** What this page has of the classroom: the client, the class's data and the lesson's state. */
import { findHost } from '../../room/kernel/host';
import { createRoom } from '../../room/room';

export const room = createRoom(findHost());
export const { host } = room;
export const isSitRoom43 = Boolean(room.data.isSitRoom43?.());
