import { appState, STATE } from '../../base/store/state-hub';
import { IAPMToolPointName } from '../../vocabulary';
import { apmTool } from '../senders/apm';
import { asRecord } from '../senders/values';

/** The marks of a start, in the order in which they are placed. */
export const pointName = {
  appStart: 'appStart',
  importEnd: 'importEnd',
  initHookAndStage: 'initHookAndStage',
  appSetupStart: 'appSetupStart',
  dataBootstrapEnd: 'dataBootstrapEnd',
  electronBootstrapEnd: 'electronBootstrapEnd',
  initAppManagerEnd: 'initAppManagerEnd',
  appReady: 'appReady',
  loadLanuch: 'loadLanuch',
  timeBootstrap: 'timeBootstrap',
  sysv2Init: 'sysv2Init',
  baseCheckWork: 'baseCheckWork',
  initCourseRules: 'initCourseRules',
  beforeClassStart: 'beforeClassStart',
  beforeClassCreated: 'beforeClassCreated',
  beforeClassDomReady: 'beforeClassDomReady',
  showBeforeClass: 'showBeforeClass',
} as const;
export type StartUpMark = keyof typeof pointName;

/** Measures one start, from the first import of this module until the home window is shown. */
export class PerformanceManager {
  /** Milliseconds since the process began. */
  private readonly times = new Map<StartUpMark, number>();

  constructor() {
    appState.setState(STATE.PERFORMANCE.APP_START_TIME, Date.now());
    this.mark(pointName.appStart);
  }

  /** A name that is marked again keeps the later time; after the last mark of a start nothing is measured. */
  mark(name: StartUpMark): void {
    if (this.times.has(pointName.showBeforeClass)) return;
    this.times.set(name, performance.now());
    if (name === pointName.showBeforeClass) this.report();
  }

  private report(): void {
    const times = Object.fromEntries(this.times);
    console.log('启动链路性能指标打点', times);
    const system = asRecord(appState.getState(STATE.APP.QEL_SYS_INFO));
    const summary = asRecord(system.SystemInfo);
    apmTool._log2APMV2({
      point: IAPMToolPointName.SETUP_APP_PERFROMANCE_TIME,
      ...times,
      CPUNum: summary['CPU Num'] ?? 0,
      totalmem: summary['Physical Memory'] ?? 0,
      platformName: system.sp ?? '',
      systemVer: system.systemTypeName ?? '',
    });
  }
}

export const perfManager = new PerformanceManager();
