import { commonData } from '../../base/class-data/common-data';
import { inBackground } from '../../base/log/background';
import { PCStageLog } from '../../base/log/logger';
import { GoRoomStep, IEntryEnum, PC_STAGE_ENUM } from '../../vocabulary';
import { appManager } from './app-manager';

/** Whatever shows the pages: the classroom's window, or the page that asks. */
export interface PageTarget {
  loadURL(url: string): Promise<unknown>;
  setBackgroundColor?(color: string): void;
}
interface PageLooks {
  backgroundColor?: string;
}

/** Leads the student to the next page on the way into class, or to the next class, when a classroom's page asks for it. */
export class ClassroomV2 {
  _regEnterRoomIngPageRouter(flow: readonly string[]): void {
    PCStageLog.debug('_regEnterRoomIngPageRouter', flow);
    commonData.setEnterRoomFlowConfig(flow);
  }

  _regEnterRoomIngPageConfig(pageConfig: Record<string, string>): void {
    PCStageLog.debug('_regEnterRoomIngPageConfig', pageConfig);
    commonData.setEnterRoomPageConfig(pageConfig);
  }

  /** Loads the page of step `to`, or of the step after `from`. */
  async _pageSwitch(from: string, to: string, config: PageLooks, target?: PageTarget): Promise<void> {
    const { flow, pageConfig } = commonData.getEnterRoomConfig() as {
      flow: string[];
      pageConfig: Record<string, string>;
    };
    const step = to || flow[flow.indexOf(from) + 1] || GoRoomStep.INIT;
    const url = pageConfig[step] || pageConfig[GoRoomStep.INIT] || '';
    PCStageLog.debug('pageSwitch', url, config);
    if (target) await this._jumpUrl(url, config, target);
  }

  async _jumpUrl(url: string, config: PageLooks | undefined, target: PageTarget): Promise<boolean> {
    PCStageLog.debug('jumpUrl ', url, config);
    try {
      if (!url) throw new Error('no url jump!');
      if (config?.backgroundColor) target.setBackgroundColor?.(config.backgroundColor);
      return (await target.loadURL(url)) !== false;
    } catch (error) {
      PCStageLog.error('jumpUrl ', error);
      return false;
    }
  }

  /** Enters the lesson's next room in place of this one. */
  _pcStageSwitch(stage: string, options: Record<string, unknown>): void {
    PCStageLog.info('pcStageSwitch', stage, options);
    const { url: enter, sanLive } = options;
    const requests: Record<string, object> = {
      [PC_STAGE_ENUM.AFTER_CLASS]: { enter, sanLive, switchRoom: true },
      [PC_STAGE_ENUM.BEFORE_CLASS_LIVE]: { enter, sanLive, switchRoom: true },
      [PC_STAGE_ENUM.SAN_LIVE_GO2_LIVE]: { enter, sanLive: false, switchRoom: true, ...options },
    };
    const request = Object.hasOwn(requests, stage) ? requests[stage] : undefined;
    if (request) {
      inBackground('next room', appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [request]));
    } else PCStageLog.error('pcStageSwitch 暂不支持的切教室场景 stage=', stage);
  }
}

export const classroomV2 = new ClassroomV2();
