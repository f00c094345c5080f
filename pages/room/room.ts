/**
 * What every page of a classroom has: the way to the client, the class's data and the lesson's state. Nothing is made
 * while these files are imported: a page calls `createRoom`, and the classroom's own page `startRoomLayer`.
 */
import { readCommonData } from './data/common-data';
import { Dacet } from './kernel/dacet';
import type { RoomHost } from './kernel/host';
import { installPageLogging, StuLoggerModule } from './kernel/logger';
import { createRoomStore } from './store/room-store';

export interface Room {
  host: RoomHost;
  data: ReturnType<typeof readCommonData>;
  dacet: Dacet;
  store: ReturnType<typeof createRoomStore>;
}

/** Call it once in a page. */
export function createRoom(host: RoomHost): Room {
  installPageLogging({
    repository: '',
    modules: Object.values(StuLoggerModule),
    level: import.meta.env?.DEV ? 0 : 2,
    timeShow: false,
  });
  const dacet = new Dacet(host);
  Object.assign(globalThis, { _dacet: dacet });
  const data = readCommonData(host);
  return { host, dacet, data, store: createRoomStore(data, host.invokeEmitOn) };
}
