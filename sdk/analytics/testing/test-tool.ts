/**
 * Runs of testers. The tracking platform gives each tester a number, the connect code. During a run all records carry
 * this code as the client's id, and each step of every event is reported to the platform.
 */
import { parseJson } from '../../../src/vocabulary/parse-json';
import { statsConsole } from '../console';
import type { StatsCore } from '../core';
import { ReadyGate } from '../ready-gate';
import { type Fields, isRecord } from '../records';
import { originOf } from '../settings';
import { resolveWithin } from '../within';
import { removeBadge, showBadge, showMsg } from './dialogs';
import { onQuickTaps } from './taps';
import { Trail } from './trail';

const NATIVE_LIMIT_MS = 1000;
/** How long the platform may take to answer. After that the run is given up, and the client's id restored. */
const PLATFORM_LIMIT_MS = 5000;
const RUN_LIMIT_MS = 3 * 60 * 60 * 1000;
/** Letters that aren't easily mistaken for others. */
const ID_LETTERS = 'ABCDEFGHJKMNPQRSTWXYZabcdefhijkmnprstwxyz2345678';
const RUN_KEY = 'QAtest';

const END_QUESTION = '是否结束此次测试？ \n 若要重新开始测试，请再次点击(摇一摇)五次!';
const CONNECTED_TEXT = '设备已与平台连接~';
const NO_POINTS_TEXT = ' \n拉取到的测试点集合为空，请留意!';

/** Kinds of events: page shown, page hidden, element seen, click, called by the page. */
export type SegId = 'h5_pso' | 'h5_ph' | 'h5_v' | 'h5_c' | 'h5_t';

export class QaTestTool {
  isActive = false;
  /** The events that the run tests. An empty list means all events. */
  tagsPoints: { point_name?: string }[] = [];
  /** The client's own id, which is restored when the run ends. */
  private lastCuid = '';
  private curCuid = 0;
  private readonly gate = new ReadyGate();

  constructor(private readonly core: StatsCore) {}

  /** Begins a run if the app around the page or, without an app, the page's address gives a connect code. */
  async init(): Promise<void> {
    const { native } = this.core.platform;
    if (!getQueryString('connectCode')) this.restoreOwnCuid();
    const isInApp = await resolveWithin(native.canLogWithApp(), NATIVE_LIMIT_MS, false);
    statsConsole.log('自动化测试工具初始化');
    statsConsole.log(isInApp ? '当前是端内环境' : '当前是端外环境');
    const code = isInApp ? await this.requestAppCode() : this.readAddressCode();
    if (!code) return;
    // In an app the app itself sends the records, to an address of its own.
    if (!isInApp) this.core.logger.testCollector = `${originOf('collector')}/nlogtj/h5_tool_test`;
    this.swapCuid(code);
    this.storeTestData();
    statsConsole.log(`当前已开启QA，连接码为${code}; 当前上报地址为${this.core.logger.url}`);
    await this.startTest();
  }

  /** Begins a run with the code that the page is bound to. */
  async start(): Promise<void> {
    statsConsole.log('自动化测试工具初始化');
    this.storeTestData();
    await this.startTest();
  }

  async startTest(): Promise<void> {
    const request = this.core.platform.request({
      url: `${originOf('tracking')}/qel-track/config-center/sdkGetTagPointsByCuid`,
      method: 'post',
      data: { cuid: this.curCuid, zpid: this.core.config.zpID },
    });
    const pendingAnswer = Promise.resolve(request).catch(error => statsConsole.error('network error', error));
    const answer = await resolveWithin<unknown>(pendingAnswer, PLATFORM_LIMIT_MS, undefined);
    if (!isRecord(answer) || answer.errNo !== 0) {
      const { errStr = 'network error' } = isRecord(answer) ? answer : {};
      // The run doesn't begin, so the client's id and the collector are restored.
      if (!this.isActive) this.endTest();
      showMsg(String(errStr));
      return;
    }
    this.tagsPoints = Array.isArray(answer.data) ? answer.data : [];
    const isEmpty = this.tagsPoints.length === 0;
    const isRepeated = this.isActive;
    this.isActive = true;
    this.gate.init();
    showBadge();
    if (isRepeated || isEmpty) showMsg(CONNECTED_TEXT + (isEmpty ? NO_POINTS_TEXT : ''));
  }

  endTest(): void {
    this.isActive = false;
    this.curCuid = 0;
    if (this.lastCuid) this.setCuid(this.lastCuid);
    removeBadge();
    this.clearTestData();
    this.core.logger.testCollector = undefined;
    statsConsole.log('测试结束...');
  }

  /** Five quick taps start a run, and five more end it. */
  addEventHandler(): void {
    onQuickTaps(() => {
      if (!this.isActive) {
        void this.start();
        return;
      }
      statsConsole.log('已经在测试环境中，无需重复触发');
      if (confirm(END_QUESTION)) this.endTest();
    });
  }

  async bindGlobalCuid(): Promise<{ cuid: number; msg: string }> {
    const cuid = Number.parseInt(prompt('请输入连接码绑定测试平台') ?? '', 10);
    if (!cuid) throw new Error('连接码不能为空');
    this.swapCuid(cuid);
    return { cuid, msg: '绑定成功' };
  }

  /**
   * Makes the connect code the client's id, and remembers the client's own id. If an earlier run was never ended, only
   * its record still has that id: the stored `cuid` is then the run's code.
   */
  swapCuid(code: number): void {
    const { platform } = this.core;
    this.lastCuid = this.readStoredRun()?.i || platform.getStore('cuid') || '';
    this.curCuid = code;
    this.setCuid(String(code));
  }

  /** Continues a run from an earlier page. After three hours it is over, and the client gets its own id back. */
  check(): boolean {
    const run = this.readStoredRun();
    if (!run) return false;
    const isOver = Date.now() - Date.parse(run.time) >= RUN_LIMIT_MS;
    if (!isOver) {
      this.lastCuid = run.i;
      this.curCuid = run.curCuid;
    }
    this.setCuid(isOver ? run.i : String(run.curCuid));
    return !isOver;
  }

  /**
   * Restores the client's own id if a tester closed the page without ending the run. The stored id is then still the
   * connect code, but this visit is no part of the run.
   */
  private restoreOwnCuid(): void {
    const run = this.readStoredRun();
    if (run?.i && this.core.platform.getStore('cuid') === String(run.curCuid)) this.setCuid(run.i);
  }

  isMatchTagsPoints(name: string): boolean {
    return this.tagsPoints.length === 0 || this.tagsPoints.some(({ point_name }) => point_name === name);
  }

  /** An id that ties a record to its reported steps. Empty if no run is on. */
  createId(): string {
    if (!this.isActive) return '';
    const letter = () => ID_LETTERS[Math.floor(Math.random() * ID_LETTERS.length)];
    return Array.from({ length: 32 }, letter).join('');
  }

  /**
   * Starts to report the steps of an event. The first step is held until a run begins, so that a tester also sees the
   * events from before the run.
   */
  startTrail(SegId: SegId, name: string, gid = this.createId()): Trail {
    return new Trail(gid, step => {
      this.gate.ready(() => {
        if (this.isActive) this.sendQaLog({ SegId, SegT: String(step), name, gid });
      });
    });
  }

  private sendQaLog(data: Fields): void {
    const { platform, config, dataPoolManager } = this.core;
    if (this.curCuid) dataPoolManager.setGlobal({ i: String(this.curCuid) });
    platform
      .request({
        url: `${originOf('tracking')}/qel-track/config-center/grabBagReportUrl`,
        method: 'post',
        data: { ...data, i: this.curCuid, zpID: config.zpID },
      })
      .catch(error => statsConsole.error('sendActiveQaLog error', error));
  }

  private async requestAppCode(): Promise<number> {
    const answer = await new Promise<unknown>(resolve => {
      this.core.platform.channel.postMessageHybrid('tracker_getTestToolInfo', {}, resolve);
    });
    const { code, data } = isRecord(answer) ? answer : {};
    if (code !== 200 || !isRecord(data)) {
      statsConsole.log('未开启QA，调用action错误res为', answer);
      return 0;
    }
    if (data.isTrackTest && Number(data.connectCode)) return Number(data.connectCode);
    statsConsole.log('未开启QA，action返回内容res为', answer);
    return 0;
  }

  private readAddressCode(): number {
    const code = Number.parseInt(getQueryString('connectCode') ?? '', 10);
    if (getQueryString('isTrackTest') === '1' && code) return code;
    statsConsole.log('未开启QA');
    return 0;
  }

  private setCuid(id: string): void {
    this.core.platform.setStore('cuid', id);
    this.core.dataPoolManager.setGlobal({ i: id });
  }

  private storeTestData(): void {
    // Five quick taps also come from children. Without a code there is no run that the next page could continue.
    if (!this.curCuid) return;
    const run = { i: this.lastCuid, curCuid: this.curCuid, time: new Date() };
    this.core.platform.setStore(RUN_KEY, JSON.stringify(run));
  }

  private clearTestData(): void {
    this.core.platform.setStore(RUN_KEY, '');
  }

  private readStoredRun(): { i: string; curCuid: number; time: string } | undefined {
    const run = parseJson<unknown>(this.core.platform.getStore(RUN_KEY), undefined);
    return isRecord(run) ? (run as ReturnType<QaTestTool['readStoredRun']>) : undefined;
  }
}

/** Reads a parameter of the page's address, from its query or from a query within its fragment. */
function getQueryString(name: string): string | null {
  const { search, hash } = location;
  const inner = hash.includes('?') ? hash.slice(hash.indexOf('?')) : '';
  return new URLSearchParams(search).get(name) ?? new URLSearchParams(inner).get(name);
}
