import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { APP_LOG_PATH, getAllPathConfig } from '../../config';
import { LocalDataKey, RoomType } from '../../vocabulary';
import { neighbours } from '../neighbours';

/** What every room of the second generation finds prepared, live or offline. */
export function mixRoomDataInit(): void {
  neighbours.pageChannels._bootstrap();
  localData.set(LocalDataKey.LOG_PATH, APP_LOG_PATH);
  localData.set(LocalDataKey.APP_PATHS, getAllPathConfig());
  appState.setState(STATE.ROOM.CRCL, 11);
  appState.setState(STATE.ROOM.ROOM_TYPE, RoomType.MIX_ROOM);
}
