import { recordOf } from '../native/record-of';
import { attempt, statsConsole } from './console';
import { StatsCore } from './core';
import { isAutomatic, page } from './page-globals';
import type { NativeChannel } from './platform/native-log';
import { WebPlatform } from './platform/web-platform';
import { type Fields, hasValue, isRecord } from './records';
import { collectorFor, type StatsConfig } from './settings';
import { handleMessage } from './testing/test-script';
import { QaTestTool } from './testing/test-tool';
import { PageTracker } from './tracker/page-tracker';
import { within } from './within';

const VERSION = '0.1.30';
const LONGEST_WAIT = 1000;

/** Only this package fills them in. */
const OWN_FIELDS = new Set(
  'i idfa imei oaid name t paid fr s sdkVersion ip pageUUID zpID act sdkType conVersion sz'.split(' '),
);

/** Pages are written without types too, and a text would count as a field for each letter. */
function asRecord(value: object): Fields {
  if (!isRecord(value)) throw new TypeError('not a record');
  return value;
}

/** What pages call. None of it throws: a page is never the worse for being counted. */
export class qelStats {
  private readonly sm: StatsCore;
  /** For testers, who may bind a page to a run of theirs. */
  readonly qa: QaTestTool;
  private readonly $page: PageTracker;
  private cfg: StatsConfig = {};
  /** Records from before `config`. */
  private trackCbk: { name: string; params: Fields }[] = [];

  constructor(channel: NativeChannel) {
    this.sm = new StatsCore(new WebPlatform(channel));
    this.qa = new QaTestTool(this.sm);
    this.$page = new PageTracker(this.sm, this.qa);
  }

  config(config: StatsConfig, isForced = false): void {
    if (isAutomatic() && !isForced) {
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

  /** For pages that name their project in a global: the rest of their settings. */
  configAuto(config: StatsConfig): void {
    if (isAutomatic()) this.config(config, true);
    else statsConsole.log('configAuto失效');
  }

  init(isForced = false): void {
    if (isAutomatic() && !isForced) {
      statsConsole.log('sdk原初始化方式失效，采用无感接入方式进行初始化');
      return;
    }
    statsConsole.log('全埋点SDK初始化');
    // Pages go on to set common fields after this call, and the first record is to have them.
    void Promise.resolve().then(() => attempt('qm SDK init error', () => this.sm.init()));
    attempt('init error ', () => {
      this.$page.init();
      const uid = this.sm.platform.getStore('uid');
      if (uid) this.login(uid, false);
      if (location.hostname) this.sm.dataPoolManager.setGlobal({ h5_dn: location.hostname });
    });
    this.qa.init().catch(error => statsConsole.error('init error ', error));
  }

  /** Fields that every record gets. */
  async global(given: object): Promise<void> {
    statsConsole.log('设置全局参数', given);
    attempt('_global error ', () => {
      const fields = asRecord(given);
      if (hasValue(fields.plat)) this.sm.config.plat = String(fields.plat);
      const others = Object.entries(fields).filter(
        ([name, value]) => !(OWN_FIELDS.has(name) && hasValue(value)),
      );
      this.sm.dataPoolManager.setGlobal(recordOf(others));
    });
  }

  setCuid(id: string, isStored = true): void {
    this.identify('i', 'cuid', id, isStored);
  }

  getCuid(): string | null {
    return this.sm.platform.getStore('cuid');
  }

  /** Tells whose records these are. */
  login(uid: string | number = '-1', isStored = true): void {
    this.identify('paid', 'uid', uid, isStored);
  }

  track(name: string, given?: object | null): void {
    attempt('track error ', () => {
      const params = asRecord(given ?? {});
      if (!this.cfg.logUrl) {
        this.trackCbk.push({ name, params });
        return;
      }
      const gid = this.qa.createId();
      if (this.qa.isActive) this.qa.follow('h5_t', name, gid);
      this.sm.track({ name, params, gid });
    });
  }

  /** For pages that change their route without loading anew. */
  pageShow(route?: string): void {
    attempt('pageShow error ', () => {
      this.$page.parseUrl(route);
      this.$page.onShow();
    });
  }

  pageHide(route?: string): void {
    attempt('pageHide error ', () => {
      // Without a route it is the page that was shown.
      if (route !== undefined) this.$page.parseUrl(route);
      this.$page.onHide();
    });
  }

  clearCache(): void {
    statsConsole.log('切换路由清除展现缓存');
    this.$page.clearViewCache();
  }

  /** Holds all records until `start`. */
  stop(): void {
    statsConsole.log('暂停日志发送');
    this.sm.stop();
  }

  start(): void {
    statsConsole.log('启动日志发送');
    attempt('start error', () => this.sm.start());
  }

  /** Lets the tracking platform load its script into this page. */
  addMessagePlat(): void {
    addEventListener('message', message => attempt('message error', () => handleMessage(message)));
  }

  private configure(config: StatsConfig): void {
    // The project's rules may have named another collector meanwhile.
    const known = isAutomatic() ? this.sm.config.logUrl : undefined;
    const logUrl = config.logUrl || known || collectorFor(config.env);
    Object.assign(this.cfg, config, { logUrl, logH5Flag: Boolean(config.logH5Flag ?? this.cfg.logH5Flag) });
    Object.assign(this.sm.config, this.cfg);
    const { plat, zpID, ruleDomain = '' } = this.cfg;
    this.sm.dataPoolManager.setGlobal({ plat, zpID, sdkType: 'h5', sdkVersion: VERSION });
    this.sm.platform.setStore('ruleDomain', ruleDomain);
    for (const { name, params } of this.trackCbk.splice(0)) this.track(name, params);
    const cuid = this.cfg.cuidFromUA && /_cuid\/(\w+(?:\|0)?)/.exec(navigator.userAgent)?.[1];
    if (cuid) this.setCuid(cuid);
    page.__vis__zpid = zpID;
  }

  private waitForApp(limit: number): void {
    statsConsole.log('wait Native Cbk');
    this.stop();
    const answer = this.sm.platform.native.canLogWithApp();
    void within(answer, Math.min(limit, LONGEST_WAIT), false).then(() => this.start());
  }

  private identify(field: 'i' | 'paid', key: 'cuid' | 'uid', id: string | number, isStored: boolean): void {
    attempt(`${key} error`, () => {
      const text = String(id);
      this.sm.dataPoolManager.setGlobal({ [field]: text });
      if (isStored) this.sm.platform.setStore(key, text);
    });
  }
}
