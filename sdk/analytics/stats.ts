import { recordOf } from '../native/record-of';
import { attempt, statsConsole } from './console';
import { StatsCore } from './core';
import { page, startsAutomatically } from './page-globals';
import type { NativeChannel } from './platform/native-log';
import { WebPlatform } from './platform/web-platform';
import { type Fields, hasValue, isRecord } from './records';
import { getCollectorUrl, type StatsConfig } from './settings';
import { handleMessage } from './testing/test-script';
import { QaTestTool } from './testing/test-tool';
import { PageTracker } from './tracker/page-tracker';
import { resolveWithin } from './within';

const VERSION = '0.1.30';
const MAX_WAIT_MS = 1000;

/** Fields that only this package fills in: `global` ignores values for them. */
const RESERVED_FIELDS = new Set(
  'i idfa imei oaid name t paid fr s sdkVersion ip pageUUID zpID act sdkType conVersion sz'.split(' '),
);

/** A page without types may pass a text, which would be spread into one field for each letter. */
function asRecord(value: object): Fields {
  if (!isRecord(value)) throw new TypeError('not a record');
  return value;
}

/** The functions for pages. None of them throws, so that counting never disturbs a page. */
export class qelStats {
  /** Its `dataPoolManager` has the common fields and what has happened on the page. */
  readonly sm: StatsCore;
  /** Starts and ends testers' runs, in which every event of the page can be followed. */
  readonly qa: QaTestTool;
  readonly $page: PageTracker;
  /** The settings of `sm`. */
  private readonly cfg: StatsConfig;
  /** Calls of `track` from before `config`, which sends them. */
  private trackCbk: { name: string; params: Fields }[] = [];

  constructor(channel: NativeChannel) {
    this.sm = new StatsCore(new WebPlatform(channel));
    this.cfg = this.sm.config;
    this.qa = new QaTestTool(this.sm);
    this.$page = new PageTracker(this.sm, this.qa);
  }

  /** Sets the project and other options. Ignored if the page names its project in `__bd_zpID`. */
  config(config: StatsConfig, isForced = false): void {
    if (startsAutomatically() && !isForced) {
      statsConsole.log('config配置失效，采用无感接入方式，读取配置');
      return;
    }
    attempt('config error ', () => {
      asRecord(config);
      if (config.debug) statsConsole.switch(true);
      if (config.waitNativeCbkTimeout) this.waitForApp(config.waitNativeCbkTimeout);
      this.configure(config);
    });
  }

  /** Sets further options on a page that names its project in `__bd_zpID`. Ignored on other pages. */
  configAuto(config: StatsConfig): void {
    if (startsAutomatically()) this.config(config, true);
    else statsConsole.log('configAuto失效');
  }

  /** Starts counting; call `config` first. Ignored if the page names its project in `__bd_zpID`, which starts it. */
  init(isForced = false): void {
    if (startsAutomatically() && !isForced) {
      statsConsole.log('sdk原初始化方式失效，采用无感接入方式进行初始化');
      return;
    }
    statsConsole.log('全埋点SDK初始化');
    // Deferred, because pages set common fields right after this call, and the first record needs them.
    void Promise.resolve().then(() => attempt('qm SDK init error', () => this.sm.init()));
    attempt('init error ', () => {
      this.$page.init();
      const uid = this.sm.platform.getStore('uid');
      if (uid) this.login(uid, false);
      if (location.hostname) this.sm.dataPoolManager.setGlobal({ h5_dn: location.hostname });
    });
    this.qa.init().catch(error => statsConsole.error('init error ', error));
  }

  /** Adds these fields to every record from now on. */
  async global(fields: object): Promise<void> {
    statsConsole.log('设置全局参数', fields);
    attempt('_global error ', () => {
      const record = asRecord(fields);
      const allowedFields = Object.entries(record).filter(
        ([name, value]) => !(RESERVED_FIELDS.has(name) && hasValue(value)),
      );
      this.sm.dataPoolManager.setGlobal(recordOf(allowedFields));
    });
  }

  /** Sets the client's id in all records from now on, and by default stores it for later visits. */
  setCuid(id: string, shouldStore = true): void {
    this.identify('i', 'cuid', id, shouldStore);
  }

  /** Returns the client's id that is stored in this browser. */
  getCuid(): string | null {
    return this.sm.platform.getStore('cuid');
  }

  /** Sets the student's id in all records from now on, and by default stores it for later visits. */
  login(uid: string | number = '-1', shouldStore = true): void {
    this.identify('paid', 'uid', uid, shouldStore);
  }

  /** Sends a record with this name and these fields. Records from before `config` are sent once it is called. */
  track(name: string, fields?: object | null): void {
    attempt('track error ', () => {
      const params = asRecord(fields ?? {});
      if (!this.cfg.logUrl) {
        this.trackCbk.push({ name, params });
        return;
      }
      const gid = this.qa.createId();
      if (this.qa.isActive) this.qa.startTrail('h5_t', name, gid);
      this.sm.track({ name, params, gid });
    });
  }

  /** Records that a page is shown. For pages that change their route without loading: `route` is the new one. */
  pageShow(route?: string): void {
    attempt('pageShow error ', () => {
      this.$page.parseUrl(route);
      this.$page.onShow();
    });
  }

  /** Records that a page is hidden: by default the one that was shown last. */
  pageHide(route?: string): void {
    attempt('pageHide error ', () => {
      if (route !== undefined) this.$page.parseUrl(route);
      this.$page.onHide();
    });
  }

  /** Counts elements as new that were already seen. Call it after a change of route. */
  clearCache(): void {
    statsConsole.log('切换路由清除展现缓存');
    this.$page.clearViewCache();
  }

  /** Holds all records until `start`. */
  stop(): void {
    statsConsole.log('暂停日志发送');
    this.sm.stop();
  }

  /** Sends the records that `stop` has held back, and later ones at once. */
  start(): void {
    statsConsole.log('启动日志发送');
    attempt('start error', () => this.sm.start());
  }

  /** Lets the tracking platform load its script into this page. */
  addMessagePlat(): void {
    addEventListener('message', message => attempt('message error', () => handleMessage(message)));
  }

  private configure(config: StatsConfig): void {
    // Keeps the collector that the project's rules may have named already.
    const publishedLogUrl = startsAutomatically() ? this.cfg.logUrl : undefined;
    const logUrl = config.logUrl || publishedLogUrl || getCollectorUrl(config.env);
    Object.assign(this.cfg, config, { logUrl, logH5Flag: Boolean(config.logH5Flag ?? this.cfg.logH5Flag) });
    const { plat, zpID, ruleDomain = '' } = this.cfg;
    this.sm.dataPoolManager.setGlobal({ plat, zpID, sdkType: 'h5', sdkVersion: VERSION });
    this.sm.platform.setStore('ruleDomain', ruleDomain);
    for (const { name, params } of this.trackCbk.splice(0)) this.track(name, params);
    const cuid = this.cfg.cuidFromUA && /_cuid\/(\w+(?:\|0)?)/.exec(navigator.userAgent)?.[1];
    if (cuid) this.setCuid(cuid);
    page.__vis__zpid = zpID;
  }

  private waitForApp(limitMs: number): void {
    statsConsole.log('wait Native Cbk');
    this.stop();
    const pendingAnswer = this.sm.platform.native.canLogWithApp();
    void resolveWithin(pendingAnswer, Math.min(limitMs, MAX_WAIT_MS), false).then(() => this.start());
  }

  private identify(
    field: 'i' | 'paid',
    key: 'cuid' | 'uid',
    id: string | number,
    shouldStore: boolean,
  ): void {
    attempt(`${key} error`, () => {
      const text = String(id);
      this.sm.dataPoolManager.setGlobal({ [field]: text });
      if (shouldStore) this.sm.platform.setStore(key, text);
    });
  }
}
