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

export class PerformanceManager {
  mark(_name: StartUpMark): void {}
}

export const perfManager = new PerformanceManager();
