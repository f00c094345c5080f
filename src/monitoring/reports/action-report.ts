import { globalEventHub } from '../../base/events/lifecycle-hub';
import { messageOf } from '../../base/tools/failures';
import { runtimeConfig } from '../../config';
import { grayControl } from '../../settings/gray-control';
import { IAPMToolPointName, IAppGlobalEventEnumV2, OSKAL_KEY } from '../../vocabulary';
import { apmTool } from '../senders/apm';
import { parseRecord } from '../senders/values';

/** A method of the first generation, or a channel of the second. */
export type CallMark = 'v1' | 'v2_send';

const POINT = IAPMToolPointName.JSAPI_CALL_STATISTIC;

/** Counts how often pages call each method in a day. */
export class ActionReport {
  private readonly actionMap = new Map<string, number>();
  private isStarted = false;

  constructor(private readonly isSwitchedOn = readSwitch) {}

  /** Runs at every sign-in, but takes up the day's earlier counts only once: they are in the map from then on. */
  init(): void {
    if (this.isStarted) return;
    this.isStarted = true;
    this.addStoredCounts();
    // The switch is read only then, because a slow service answers after the sign-in.
    globalEventHub.on(IAppGlobalEventEnumV2.APP_BEFORE_QUIT, () => this.isSwitchedOn() && this.store());
  }

  /** Stores the counts under today's date. The first start on a later day reports them. */
  store(): void {
    const actionMap = JSON.stringify(Object.fromEntries(this.actionMap));
    apmTool._logDayTrackPoint({ point: POINT, actionMap });
  }

  mark(version: CallMark, name: string): void {
    this.add(`${version}_${name}`, 1);
  }

  private add(key: string, count: number): void {
    this.actionMap.set(key, (this.actionMap.get(key) ?? 0) + count);
  }

  private addStoredCounts(): void {
    const storedPoint = apmTool._getDayTrackPoint(POINT);
    if (!storedPoint) return;
    try {
      for (const [key, count] of Object.entries(parseRecord(storedPoint.actionMap)))
        this.add(key, Number(count) || 0);
    } catch (error) {
      console.log(messageOf(error));
    }
  }
}

export const actionReport = new ActionReport();

function readSwitch(): boolean {
  try {
    return Boolean(grayControl.queryGrayConfig(OSKAL_KEY.PC_ACTION_SWITCH) || runtimeConfig.pc_action_switch);
  } catch (error) {
    console.error('get pc_action_switch error', messageOf(error));
    return false;
  }
}
