import { IAPMToolPointName, LocalDataKey } from '../../vocabulary';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../events/lifecycle-hub';
import { netRequestLog } from '../log/logger';
import { localData } from '../store/local-data';
import { upcalls } from '../upcalls';

/** One answer, or one failure with its reason. */
export interface NetPoint {
  url: string;
  sCount: number;
  eCount: number;
  /** Status of an answer; a failure has `eCode`. The collectors know both names. */
  erCode?: number;
  eCode?: string | number;
  eStack?: string;
}

const NET_TRACK = IAPMToolPointName.NET_TRACK;

/** Reports failed requests at once and successful ones as a number, one run later. */
export class NetTrack {
  private _succcache = 0;

  /** At every sign-in: reports the last run's count and sees to it that this run's is kept. */
  _bootstrap(): void {
    netRequestLog.info('初始化网络请求监控');
    try {
      this._uploadCache(readStoredCount());
    } catch (error) {
      console.log(error);
    }
    globalEventHub.on(IAppGlobalEventEnumV2.APP_BEFORE_QUIT, this.storeCount);
  }

  _logPoint(point: NetPoint): void {
    if (point.eCount > 0) {
      upcalls.log2APMV2({ point: NET_TRACK, ...point });
      netRequestLog.debug('request error : ', JSON.stringify(point));
    } else {
      this._succcache++;
    }
  }

  _uploadCache(count: number): void {
    if (count <= 0) return;
    upcalls.log2APMV2({ point: NET_TRACK, sCount: count });
    localData.set(LocalDataKey.NET_REQUEST_TRACK, 0);
  }

  private readonly storeCount = () => localData.set(LocalDataKey.NET_REQUEST_TRACK, this._succcache);
}

/** Older clients stored a list of the requests. */
function readStoredCount(): number {
  const storedValue = localData.get(LocalDataKey.NET_REQUEST_TRACK);
  if (Array.isArray(storedValue)) return storedValue.length;
  return typeof storedValue === 'number' ? storedValue : 0;
}

export const netTrack = new NetTrack();
