/**
 * `liveNlog` for views: their log records go to the room's page, which reports them. Records wait until there is a room
 * and the view knows its own name, which is filled in after its page has loaded.
 */
import { BrowserViewNameAlias } from '../../../vocabulary/views';
import type { IpcFunc } from './event-bus';

interface LogClient {
  readonly __container__?: string;
  readonly __containerId__?: number;
  readonly __browserViewName__?: string;
  readonly invokeEmitOn: IpcFunc;
  readonly invokeMethod: object;
  readonly bvManager: {
    getBrowserViewInfo(view: { name: string }): Promise<{ data?: { id?: number } | null }>;
  };
}

const { ROOM } = BrowserViewNameAlias;
const NAME_LOOKUP_INTERVAL_MS = 1000;
const MAX_NAME_LOOKUPS = 21;

const log = (...texts: unknown[]) => console.log('==== 兼容性liveNlog 实现 ==== ', ...texts);

export function __liveNlogCompatible(client: LogClient): void {
  const { __container__: container, __containerId__: id } = client;
  if (container !== 'browserView' || !id) {
    log(`${JSON.stringify({ container, id, name: client.__browserViewName__ })} 不需要兼容`);
    return;
  }
  let waitingRecords: object[] = [];
  let isNamed = false;
  let isRoomThere = false;

  const deliver = () => {
    if (!isNamed || !isRoomThere) return;
    const records = waitingRecords;
    waitingRecords = [];
    for (const record of records) client.invokeEmitOn.emit('liveNlog', { ...record }, ROOM);
  };

  const findName = (lookupCount: number) => {
    isNamed = Boolean(client.__browserViewName__);
    if (isNamed) {
      log(client.__browserViewName__, lookupCount);
      deliver();
    } else if (lookupCount < MAX_NAME_LOOKUPS)
      setTimeout(() => findName(lookupCount + 1), NAME_LOOKUP_INTERVAL_MS);
    else log('最大检测时间完成 不检测了', lookupCount);
  };

  const findRoom = async () => {
    const { data } = await client.bvManager.getBrowserViewInfo({ name: ROOM });
    isRoomThere ||= Boolean(data?.id);
    log(isRoomThere ? '找到room了' : '还未找到room');
    deliver();
  };

  const liveNlog = (record: object) => {
    waitingRecords.push(record);
    if (isRoomThere) deliver();
    else findRoom().catch(error => log('还未找到room', error));
  };
  Object.assign(client.invokeMethod, { liveNlog });
  findName(1);
}
