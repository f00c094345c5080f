import { globalEventHub } from '../../base/events/lifecycle-hub';
import { APM } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { dateFormat } from '../../base/tools/dates';
import { isDev, isMac } from '../../base/tools/environment';
import { messageOf } from '../../base/tools/failures';
import { apis, runtimeConfig } from '../../config';
import { IAppGlobalEventEnumV2, LocalDataKey, MARK_POINT_TYPE_ENUM } from '../../vocabulary';
import { ApmService, createPost } from './apm-service';
import { type MarkPointService, markPointInstance } from './mark-points';
import { asRecord } from './values';

type Fields = Record<string, unknown>;

/** A point of the second generation: its name and free fields. */
export interface APMPointData extends Fields {
  point: string;
}

const SEND_INTERVAL_MS = 30_000;
/** Quitting waits no longer than this for the last points. */
const LAST_SEND_LIMIT_MS = 1000;

/** Sends performance points for everyone. No caller waits, and nothing here throws. */
export class APMTool {
  /** Goes into every point of the second generation, until an empty record clears it. */
  private _pointCommonData: Fields = {};

  constructor(
    private readonly service: Pick<ApmService, 'use' | 'updateGoldConfig' | 'log' | 'flush'>,
    private readonly marks: MarkPointService = markPointInstance,
  ) {}

  /** Always completes with true. */
  async _bootstrap(info: Fields = {}): Promise<true> {
    try {
      APM.debug('APMTool _bootstrap');
      this.service.use({ ...createSetting(), ...info }, SEND_INTERVAL_MS, isDev ? 'debugger' : '');
      this._reportDayTrackPoint();
      this._setupFEPoint();
      // This event comes after the windows have closed, so the student doesn't notice a service that hangs.
      globalEventHub.on(IAppGlobalEventEnumV2.APP_WILL_QUIT, event =>
        event?.waitFor(this.service.flush(LAST_SEND_LIMIT_MS)),
      );
    } catch (error) {
      APM.error('electronAPM error', messageOf(error));
    }
    return true;
  }

  _updateCommonArgs(params: Fields): void {
    this.runSafely(() => this.service.updateGoldConfig({ ...params }));
  }

  _syncCommonArgs(base: Fields, pointCommon?: Fields): void {
    this._updateCommonArgs(base);
    if (pointCommon) this._updatePointCommonData(pointCommon);
  }

  _updatePointCommonData(params: Fields): void {
    this._pointCommonData = Object.keys(params).length === 0 ? {} : { ...this._pointCommonData, ...params };
  }

  /** First generation: the record is sent as it is. */
  _log2APM(record: Fields): void {
    this.runSafely(() => {
      const text = JSON.stringify(record);
      console.log(text);
      this.service.log(text);
    });
  }

  /** Second generation: every field is sent under the point's name. */
  _log2APMV2(point: APMPointData): void {
    this.runSafely(() => {
      const record = prefixFields({ ...this._pointCommonData, ...point });
      APM.debug('_log2APMV2 : ', record);
      this.service.log(JSON.stringify(record));
    });
  }

  /** Stores the point under today's date. The first start on another day sends it. */
  _logDayTrackPoint(point: APMPointData): void {
    this.runSafely(() => {
      const store = readDayTrack();
      const today = asRecord(store[_getToday()]);
      const mergedPoint = { ...asRecord(today[point.point]), ...point };
      store[_getToday()] = { ...today, [point.point]: mergedPoint };
      APM.debug('_logDayTrack', store);
      localData.set(LocalDataKey.DAY_TRACK_STATS_DATA, store);
    });
  }

  _getDayTrackPoint(name: string): APMPointData | undefined {
    return asRecord(readDayTrack()[_getToday()])[name] as APMPointData | undefined;
  }

  /** Sends the stored points of all days but today: also those of later days, which a clock that was ahead has left. */
  private _reportDayTrackPoint(): void {
    const store = readDayTrack();
    const otherDays = Object.keys(store).filter(day => day !== _getToday());
    if (otherDays.length === 0) return;
    APM.debug('_reportDayTrackPoint findNoToday', otherDays);
    for (const day of otherDays) {
      for (const point of Object.values(asRecord(store[day]))) this._log2APMV2(point as APMPointData);
      delete store[day];
    }
    localData.set(LocalDataKey.DAY_TRACK_STATS_DATA, store);
  }

  private _setupFEPoint(): void {
    this.marks.registry(MARK_POINT_TYPE_ENUM.APM, this._handleFELog);
    this.marks.registry(MARK_POINT_TYPE_ENUM.APMV2, this._handleFELog);
  }

  private readonly _handleFELog = (kind: string, mark: unknown): void => {
    const { point, data } = asRecord(mark);
    // A point of the first generation may do without a name.
    const record = { point, ...asRecord(data) } as APMPointData;
    APM.debug(`_handleFELog - ${kind}:`, record);
    if (kind === MARK_POINT_TYPE_ENUM.APM) this._log2APM(record);
    else this._log2APMV2(record);
  };

  private runSafely(send: () => void): void {
    try {
      send();
    } catch (error) {
      APM.error('apmElectronBase error', messageOf(error));
    }
  }
}

export const apmTool = new APMTool(new ApmService(createPost(apis.APM)));

function createSetting(): Fields {
  return {
    uid: appState.getState(STATE.USER.UID),
    lessonid: '',
    version: runtimeConfig.appVersion,
    vcversion: runtimeConfig.appVersionCode,
    anname: runtimeConfig.appName,
    urlkey: '/eleind',
    origintype: 'electron',
    sysname: isMac ? 'macOS' : 'windows',
  };
}

function prefixFields({ point, ...fields }: Fields): Fields {
  const prefixedFields = Object.entries(fields).map(([field, value]) => [`${point}_${field}`, value]);
  return { point, ...Object.fromEntries(prefixedFields) };
}

function readDayTrack(): Fields {
  return { ...asRecord(localData.get(LocalDataKey.DAY_TRACK_STATS_DATA)) };
}

/** The local calendar day, "20260301". */
const _getToday = () => dateFormat(undefined, 'YYYYMMDD');
