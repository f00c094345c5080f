import { setImmediate as nextTurn } from 'node:timers/promises';
import { isOnTrial } from '../src/base/files/program-trial';
import { removeProgramsOlderThan } from '../src/base/files/resource-archive';
import { time } from '../src/base/http/server-time';
import { inBackground } from '../src/base/log/background';
import { APPInitLog } from '../src/base/log/logger';
import { withinLimit } from '../src/base/log/within-limit';
import { appState, STATE } from '../src/base/store/state-hub';
import { PROJECT_PATH, runtimeConfig } from '../src/config';
import { switchTest } from '../src/devtools/environment/switch-test';
import { perfAnalysisManager } from '../src/devtools/performance/perf-log';
import { home } from '../src/home/home-entry';
import { windowAdapter } from '../src/home/window-adapter';
import { crashReport } from '../src/monitoring/reports/crash-report';
import { perfManager, performanceInstance, type StartUpMark } from '../src/monitoring/reports/reports';
import { apmTool } from '../src/monitoring/senders/apm';
import { systemAdapter } from '../src/monitoring/system/system';
import {
  cdnRetryRequest,
  doubleCloud,
  localLoadManager,
  protocolManager,
  requestInterceptor,
} from '../src/network';
import { RULES_LIMIT_MS } from '../src/network/rules/double-cloud';
import { grayControl } from '../src/settings/gray-control';
import { startHomeTrial } from '../src/update/hot/home-trial';
import { removeOldInstaller } from '../src/update/installer-by-page';
import { CrashType } from '../src/vocabulary';
import { shellCore } from './shell-core';

/** Shorter than the limit of a step, so that the step still gets the outcome. */
const NETWORK_LIMIT_MS = 10_000;

export interface Step {
  name: string;
  run(): unknown;
  /** The next step begins when this one has ended, or has been given up. */
  isAwaited?: boolean;
  /** Time limit in milliseconds. */
  limitMs?: number;
  /** Label under which the console prints how long the step has taken. */
  timerLabel?: string;
}

const mark = (name: StartUpMark): Step => ({ name: `mark ${name}`, run: () => perfManager.mark(name) });
const start = (name: string, run: () => unknown, timerLabel?: string): Step => ({ name, run, timerLabel });
const wait = (name: string, run: () => unknown, timerLabel?: string, limitMs?: number): Step => ({
  name,
  run,
  timerLabel,
  limitMs,
  isAwaited: true,
});

/** From the ready shell to the home page, in this order. */
const STEPS: readonly Step[] = [
  mark('appReady'),
  start('guard of requests', () => requestInterceptor.initGuard()),
  start('shell services', () => shellCore._initShellWhenReady()),
  start('URL schemes', () => protocolManager._whenAppReady()),
  start('start-up time', noteStartUpTime),
  start('launch window', () => windowAdapter.launchWindow()),
  mark('loadLanuch'),
  start('alternative content domains', () => cdnRetryRequest.bootstrap()),
  start('clock check', () => time._bootstrap(), '时间统计：本地时间校准'),
  mark('timeBootstrap'),
  wait('system information', () => systemAdapter.bootstrap()),
  mark('sysv2Init'),
  start('device rating', () => systemAdapter.checkDevicePerformance()),
  start('crash watch', () => crashReport._report(CrashType.MainProcess)),
  wait('network check', checkNetwork, '时间统计：网络检查'),
  mark('baseCheckWork'),
  start('second starts', () => shellCore._initShellBiz()),
  wait('request-domain rules', () => doubleCloud.initLocalRules(), '时间统计：双云请求', RULES_LIMIT_MS),
  mark('initCourseRules'),
  mark('beforeClassStart'),
  wait('home window', () => home.bootstrap()),
  start('trial of a new version', () => startHomeTrial(home.mainWindow)),
  start('older programs', removeOlderPrograms),
  mark('beforeClassCreated'),
  start('request chain', () => requestInterceptor.initIntercept()),
  start('environment switch', () => switchTest.init()),
  start('gray switches, then local modules', () =>
    grayControl.whenReady().then(() => localLoadManager.init()),
  ),
  start('process information', () => systemAdapter.show()),
  start('performance analysis', () => runtimeConfig.collect_perf && perfAnalysisManager.start()),
  start('old installer', removeOldInstaller),
  start('start report', () => performanceInstance.metricsReport({ hi: 5 })),
  start('performance points', () => apmTool._bootstrap().finally(() => apmTool._log2APM({ perf_apptag: 1 }))),
];

export async function InitBiz(): Promise<void> {
  await runSteps(STEPS);
  APPInitLog.info('biz setup complete');
}

/** Runs the steps in their order. A step that fails or never ends doesn't keep the later ones from running. */
export async function runSteps(steps: readonly Step[]): Promise<void> {
  for (const { name, run, isAwaited, timerLabel, limitMs } of steps) {
    // Lets windows and pages handle their events.
    if (isAwaited) await nextTurn();
    if (timerLabel) console.time(timerLabel);
    if (isAwaited) await withinLimit(name, run, undefined, limitMs);
    else inBackground(name, (async () => run())());
    if (timerLabel) console.timeEnd(timerLabel);
  }
}

function noteStartUpTime(): void {
  const now = Date.now();
  const seconds = (now - appState.getState(STATE.PERFORMANCE.APP_START_TIME)) / 1000;
  appState.setState(STATE.PERFORMANCE.APP_READY_TIME, now);
  APPInitLog.info(`app初始化完成,用时${seconds}秒`);
  APPInitLog.info('准备打开启动页');
}

/** Without an answer in time the client starts offline. */
async function checkNetwork(): Promise<void> {
  const isOnline = await withinLimit(
    'reachability',
    () => systemAdapter.checkNetWork(),
    false,
    NETWORK_LIMIT_MS,
  );
  const status = isOnline ? 'online' : 'offline';
  APPInitLog.info(`[初始化网络检测]是否可通信，结果： ${isOnline ? 'online{在线}' : 'offline{离线}'}`);
  appState.setState(STATE.APP.IS_ONLINE, status);
}

/**
 * Deletes older versions, if this one has passed its trial at an earlier start and doesn't run in place of a newer one.
 */
async function removeOlderPrograms(): Promise<void> {
  if (!isOnTrial() && !process.env.VELMORA_WAY_BACK) await removeProgramsOlderThan(PROJECT_PATH);
}
