/** The window in which a downloaded lesson is played: its page finds all it needs here, without a network. */
import { port } from '../../shell/page';
import { TargetType } from '../../vocabulary/channels';
import { LocalDataKey } from '../../vocabulary/stored-keys';
import { OSKAL_KEY } from '../../vocabulary/switches';
import { createPlayers } from '../page/media/players';
import type { PageStore } from '../page/page-store';
import { EV2Client } from '../page/room/ev2-client';
import { mountHostObject } from '../page/room/mount';
import { PageData } from '../page/room/page-data';

/** The player's switches; one that was never stored is off. */
const SWITCH_KEYS = [
  OSKAL_KEY.rtcUseDOH,
  OSKAL_KEY.PCStuPlayerAGC,
  OSKAL_KEY.PuclishNewAdd,
  OSKAL_KEY.JORN_NEWPLAYER_CACHE,
];

void mountHostObject('bw', () => {
  const data = new PageData(port);
  const { system, monitor, invokeMethod } = new EV2Client(port, data, TargetType.BW);
  const extInfo = readLesson(data.store, new URLSearchParams(location.search));
  const players = createPlayers({ invokeMethod, getSwitches: () => extInfo, port }, 3);
  const client = {
    extInfo,
    QELPLAYER: players,
    QELPLAYERV2: players,
    system,
    monitor,
    invokeMethod,
    __container__: TargetType.BW,
    openContextBridge: false,
  };
  Object.assign(globalThis, { EV2Client: client, bwId: port.windowId });
});

function readLesson(store: PageStore, query: URLSearchParams): Record<string, unknown> | undefined {
  const [uid, id] = [query.get('uid') ?? '', query.get('id') ?? ''];
  const lessons = store.get(LocalDataKey.OFFLINE_CACHE_DATA) as Record<string, Record<string, object>>;
  const lesson = lessons?.[uid]?.[id];
  // The page itself tells the student that the lesson is missing, and has a button to leave.
  if (!lesson) return undefined;
  const switches = (store.get(LocalDataKey.OSKAL_CONFIG) ?? {}) as Record<string, unknown>;
  return {
    ...lesson,
    id,
    WinStuJorn2NewPlayer: 1,
    new_tuvo_player: 1,
    pc_video_render_d3d: Number(store.get(LocalDataKey.USE_D3D) || 0),
    ...Object.fromEntries(SWITCH_KEYS.map(name => [name, switches[name] || 0])),
  };
}
