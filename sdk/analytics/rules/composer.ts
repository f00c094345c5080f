/** Fetches the project's rules, and turns the page's events into the records that the rules describe. */
import { parseJson } from '../../../src/vocabulary/parse-json';
import { recordOf } from '../../native/record-of';
import { findApp } from '../../page/environment';
import { attempt, statsConsole } from '../console';
import { startsAutomatically } from '../page-globals';
import type { WebPlatform } from '../platform/web-platform';
import { ReadyGate } from '../ready-gate';
import { type ActType, type Fields, isRecord } from '../records';
import { getConfigurationUrl, type StatsConfig } from '../settings';
import type { Trail } from '../testing/trail';
import { compare } from './compare';
import type { DataPoolManager } from './data-pool';
import type { Condition, EventType, PageEvent, Rule } from './rule';
import { RuleIndex } from './rule-index';

const DEFAULT_PLAT = 'meskWAP';

interface Dependencies {
  config: StatsConfig;
  platform: WebPlatform;
  pool: DataPoolManager;
  /** Opens when the common fields are known. */
  statsGate: ReadyGate;
  send(record: Fields): void;
}

/** The answer itself, or what it has under `data`. */
const contentOf = (answer: unknown): Fields => {
  if (!isRecord(answer)) return {};
  return isRecord(answer.data) ? answer.data : answer;
};

export class Composer {
  private ruleIndex: RuleIndex | undefined;
  private readonly rulesGate = new ReadyGate();
  private isSuspended = false;
  private heldRecords: Fields[] = [];

  constructor(private readonly dependencies: Dependencies) {}

  async update(): Promise<void> {
    const { config, platform, statsGate } = this.dependencies;
    if (config.useLocalRules) {
      this.useRules({ rules: [] });
      statsGate.init();
      return;
    }
    let configuration: Fields;
    try {
      configuration = contentOf(
        await platform.request({
          url: getConfigurationUrl(config.ruleDomain ?? '', config.zpID ?? '', config.env),
        }),
      );
    } catch (error) {
      statsConsole.error('获取配置md5失败', error);
      return;
    }
    statsConsole.log('配置参数', configuration);
    this.applySettings(configuration);
    if (startsAutomatically()) statsGate.init();
    const { fileName, md5 } = configuration;
    if (typeof fileName !== 'string' || !fileName || !md5) statsConsole.log('配置未发布');
    else await this.loadRules(fileName, md5);
  }

  getRulesByEt(route: string, type: EventType): ReadonlyMap<string, Rule[]> {
    return this.ruleIndex?.rulesOf(route, type) ?? new Map();
  }

  /** The elements to watch. */
  getSuspecteds(route: string, type: EventType): string[] {
    return this.ruleIndex?.idsOf(route, type) ?? [];
  }

  isSuspected(route: string, type: EventType, id: string): boolean {
    return this.getSuspecteds(route, type).includes(id);
  }

  /** Calls `handler` once the project's rules are known. */
  ready(handler: () => void): void {
    this.rulesGate.ready(handler);
  }

  /** `trails` has one for each rule that the event may trigger. */
  compose(event: PageEvent, trails: readonly Trail[] = []): void {
    this.rulesGate.ready(() => {
      const rules = this.getRulesByEt(event.pid, event.ty).get(event.id) ?? [];
      if (rules.length === 0) return;
      statsConsole.group('Compose ');
      statsConsole.log(event, rules);
      for (const trail of trails) trail.next();
      rules.forEach((rule, index) => {
        attempt('rule error', () => this.handleRule(rule, event, trails[index]));
      });
      statsConsole.groupEnd();
    });
  }

  composeBuiltin(fields: { name: string } & Fields, trail: Trail): void {
    if (!this.dependencies.config.buildInTraking) return;
    const t = Date.now();
    this.dependencies.statsGate.ready(() => {
      trail.next();
      const act: ActType = 'view';
      this.sendLog({ pageUUID: this.dependencies.pool.route, act, t, gid: trail.gid, ...fields });
      statsConsole.log('内置统计', fields.name);
    });
  }

  stop(): void {
    this.isSuspended = true;
  }

  start(): void {
    this.isSuspended = false;
    for (const record of this.heldRecords.splice(0)) this.sendLog(record);
  }

  private handleRule({ cds = [], fs = [], ...rule }: Rule, event: PageEvent, trail?: Trail): void {
    const { pool } = this.dependencies;
    const dataPage = pool.getCurrentDataPage();
    const isMet = ({ tar, s, c }: Condition) => {
      const result = compare(pool.getData(tar, dataPage), s, c);
      statsConsole.log('条件：', JSON.stringify({ tar, s, c }), ', 匹配结果：', result);
      return result;
    };
    if (!cds.every(isMet)) return;
    trail?.next();
    const mappedFields = recordOf(fs.map(({ fr, to }) => [to, pool.getData(fr, dataPage)]));
    trail?.next();
    const { ln: name, lnc, act } = rule;
    this.sendLog({ name, t: event.t, lnc, act, pageUUID: event.pid, gid: trail?.gid, ...mappedFields });
  }

  private sendLog(record: Fields): void {
    const { pool, send } = this.dependencies;
    if (this.isSuspended) this.heldRecords.push(record);
    else send({ ...pool.global, pageUUID: pool.route, ...record });
  }

  /** Applies the settings that the service has published along with the rules. */
  private applySettings({ conVersion, plat, logUrl }: Fields): void {
    const { config, pool } = this.dependencies;
    if (conVersion) pool.setGlobal({ conVersion });
    if (!pool.global.plat) pool.setGlobal({ plat: findApp()?.plat ?? String(plat || DEFAULT_PLAT) });
    if (startsAutomatically() && config.env !== 'development' && logUrl) config.logUrl = String(logUrl);
  }

  /** Uses the stored rules if they have the published digest, otherwise fetches and stores the new ones. */
  private async loadRules(fileName: string, md5: unknown): Promise<void> {
    const { config, platform } = this.dependencies;
    const storeKey = `${config.zpID}_cache_rules`;
    const storedRules = parseJson<unknown>(platform.getStore(storeKey), undefined);
    if (isRecord(storedRules) && storedRules.md5 === md5 && this.useRules(storedRules.data)) {
      statsConsole.log('已加载并使用缓存配置');
      return;
    }
    try {
      const data = contentOf(await platform.request({ url: fileName }));
      statsConsole.log('配置内容', data);
      if (!this.useRules(data)) return;
      statsConsole.log('已加载并使用远程配置');
      platform.setStore(storeKey, JSON.stringify({ md5, data }));
      statsConsole.log('配置已缓存');
    } catch (error) {
      statsConsole.error('获取配置文件失败', error);
    }
  }

  private useRules(file: unknown): boolean {
    try {
      this.ruleIndex = new RuleIndex(file);
    } catch (error) {
      statsConsole.error('配置内容', error);
      return false;
    }
    this.rulesGate.init();
    return true;
  }
}
