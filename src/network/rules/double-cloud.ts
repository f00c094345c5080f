/** Request-domain rules: fetched before class and for each class, kept in force until the next ones. */

import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { netRequest } from '../../base/http/net-request';
import { APPInitLog, DoubleCloudLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { messageOf } from '../../base/tools/failures';
import { isObject } from '../../base/tools/type-guards';
import { getSearchParams } from '../../base/tools/urls';
import { APP_LOCAL_TEMP_PATH, apis, endpoints, studentAppConfig } from '../../config';
import { baseCheckWork } from '../../monitoring/system/network-check';
import { CloudRulesTmpKey, CourseStatus, LocalDataKey } from '../../vocabulary';
import { parseJson } from '../../vocabulary/parse-json';
import { type RuleStore, ruleStore } from './double-cloud-core';
import { type CloudRuleSet, serviceRulesIn, toRuleSetList } from './rule-sets';
import { RulesFile } from './rules-file';

/** The shortest times between two fetches of rules, in milliseconds. */
const BEFORE_CLASS_MIN_TIME_INTERVAL = 500;
const MIN_TIME_INTERVAL = 200;
/** The longest wait for new rules: until they come, the last ones hold. */
export const RULES_LIMIT_MS = 2500;

type Fields = Record<string, string>;

interface RulesAnswer {
  errNo: number;
  data?: CloudRuleSet;
}

/** What a go-to-class call brings: [asking window, options], or the ids themselves. */
export type CourseOptions = unknown[] | { lessonId: string | number; courseId: string | number };

export interface DoubleCloudDependencies {
  store: RuleStore;
  file: RulesFile;
  request(url: string, fields?: Fields): Promise<unknown>;
  isOffline(): boolean;
  /** Asks the sites that say whether the network is there. */
  hasNetwork(): Promise<boolean>;
  readAppInfo(): Record<string, string | number>;
  now(): number;
}

export class DoubleCloudRules {
  // Times of the last calls, which must not follow each other too quickly. The first call of each kind always runs.
  private lastUpdateEnd = Number.NEGATIVE_INFINITY;
  private lastBeforeClassStart = Number.NEGATIVE_INFINITY;
  private lastCourseStart = Number.NEGATIVE_INFINITY;

  constructor(private readonly dependencies: DoubleCloudDependencies) {}

  async initLocalRules(): Promise<unknown> {
    try {
      const rules = toRuleSetList({});
      this.storeRules(rules);
      if (this.dependencies.isOffline()) return rules;
      return await this.getBeforeClassRules();
    } catch (error) {
      APPInitLog.error('initLocalRules error', messageOf(error));
      return true;
    }
  }

  async updateBeforeClassRules(): Promise<void> {
    if (this.isWithin(BEFORE_CLASS_MIN_TIME_INTERVAL, this.lastUpdateEnd)) return;
    try {
      await this.getBeforeClassRules();
    } catch (error) {
      APPInitLog.error('updateBeforeClassRules error', messageOf(error));
    }
    this.lastUpdateEnd = this.dependencies.now();
    DoubleCloudLog.info('更新课前规则');
  }

  /** False when the service refused. */
  async getBeforeClassRules(): Promise<false | undefined> {
    const url = this.getRequestURL(CourseStatus.Front);
    DoubleCloudLog.info('获取课前规则_url:', url);
    if (this.isWithin(MIN_TIME_INTERVAL, this.lastBeforeClassStart)) return undefined;
    this.lastBeforeClassStart = this.dependencies.now();
    const { uid } = this.dependencies.readAppInfo();
    const answer = await this.doubleCouldRequest(url, Number(uid) ? { uid: String(uid) } : undefined);
    if (answer.errNo !== 0) {
      DoubleCloudLog.error('获取课前规则_失败_res:', JSON.stringify(answer));
      return false;
    }
    // An answer without rules must not replace the last ones.
    if (!isObject(answer.data)) throw new Error('no rules in the answer');
    // The rules of a class stay: the answer to a sign-in may arrive when the student is in class already.
    this.storeRules(toRuleSetList({ ...serviceRulesIn(this.getAllRules()), front: answer.data }));
    this.writeFile(answer.data, CloudRulesTmpKey.Nostrel, '课前双云规则写入错误:');
    DoubleCloudLog.info('获取课前规则_结束');
    return undefined;
  }

  /** True: the class can be entered. Nothing when the last call was only a moment ago. */
  async getCourseRules(options: CourseOptions): Promise<boolean | undefined> {
    if (this.isWithin(MIN_TIME_INTERVAL, this.lastCourseStart)) {
      DoubleCloudLog.info('MIN_TIME_INTERVAL return');
      return undefined;
    }
    this.lastCourseStart = this.dependencies.now();
    const ids = courseIdsOf(options);
    if (!ids) return true;
    const fields = this.createCourseFields(ids);
    const url = this.getRequestURL(CourseStatus.Ing);
    DoubleCloudLog.info('获取课中规则_url:', url);
    const whenTimeIsUp = delay(RULES_LIMIT_MS, null, { ref: false });
    const answer = await Promise.race([this.requestCourseRules(url, fields), whenTimeIsUp]);
    // A service without rules may answer with an error of its own, such as {"detail": "Not Found"}.
    if (answer?.errNo === undefined) {
      DoubleCloudLog.error('获取课中规则_没有新规则', answer);
      return true;
    }
    if (answer.errNo !== 0) {
      DoubleCloudLog.error(
        `获取课中规则_失败_options:${JSON.stringify(fields)}, res:${JSON.stringify(answer)}`,
      );
      return false;
    }
    // A lesson may have no rules of its own.
    const rules: CloudRuleSet = isObject(answer.data) ? answer.data : { cfg: [] };
    this.writeFile(rules, CloudRulesTmpKey.Course, '课中双云规则写入错误:');
    this.storeRules(toRuleSetList({ ...serviceRulesIn(this.getAllRules()), course: rules }));
    DoubleCloudLog.info('获取课中规则_结束');
    return true;
  }

  removeCourseRules(): void {
    try {
      const { course, front } = serviceRulesIn(this.getAllRules());
      if (!course) return;
      this.storeRules(toRuleSetList({ front }));
      this.writeFile({ cfg: [] }, CloudRulesTmpKey.Course, 'removeCourseRules error');
      DoubleCloudLog.info('删除课中规则');
    } catch (error) {
      DoubleCloudLog.error('removeCourseRules error', messageOf(error));
    }
  }

  getAllRules(): CloudRuleSet[] {
    return JSON.parse(this.dependencies.store.read() ?? '[]');
  }

  getRequestURL(type: CourseStatus): string {
    const path = type === CourseStatus.Front ? 'frontreqctrl' : 'reqctrl';
    const host = ruleHostOf(String(studentAppConfig._get('appHost') ?? ''));
    return `${host}/dremconf/cloud/${path}?__tips__=${studentAppConfig._get('tips') ?? ''}`;
  }

  async doubleCouldRequest(url: string, fields?: Fields): Promise<RulesAnswer> {
    return (await this.dependencies.request(url, fields)) as RulesAnswer;
  }

  /** Nothing if only the host of the rules is down. Fails without a network. */
  private async requestCourseRules(url: string, fields: Fields): Promise<RulesAnswer | null> {
    try {
      return await this.doubleCouldRequest(url, fields);
    } catch (error) {
      if (await this.dependencies.hasNetwork()) return null;
      throw error;
    }
  }

  /** A clock that was set back must not keep the student out of the class until it has caught up. */
  private isWithin(intervalMs: number, startTime: number): boolean {
    const elapsedMs = this.dependencies.now() - startTime;
    return elapsedMs >= 0 && elapsedMs < intervalMs;
  }

  private createCourseFields(ids: { lessonId: string | number; courseId: string | number }): Fields {
    const { uid = '', version = '', versionCode = '', appId = '' } = this.dependencies.readAppInfo();
    const { lessonId, courseId } = ids;
    // The service spells the platform's field so.
    const fields = { lessonId, courseId, uid, version, versionCode, appId, platfromId: '1' };
    const texts = Object.entries({ ...fields, timeStamp: this.dependencies.now() }).map(([name, value]) => [
      name,
      String(value),
    ]);
    return Object.fromEntries(texts);
  }

  private storeRules(rules: CloudRuleSet[]): void {
    this.dependencies.store.write(JSON.stringify(rules));
  }

  /** Not awaited, because a slow disk would keep the student out of class. */
  private writeFile(data: CloudRuleSet, type: CloudRulesTmpKey, failureText: string): void {
    this.dependencies.file
      .wirteRulesFile(data, type)
      .catch(error => DoubleCloudLog.error(failureText, messageOf(error)));
  }
}

/** Null for a local classroom: it needs no rules. */
function courseIdsOf(
  options: CourseOptions,
): { lessonId: string | number; courseId: string | number } | null {
  if (!Array.isArray(options)) return options;
  const course = parseRecord(options[1]);
  const url = typeof course === 'string' ? course : String(course.initUrl || course.enter);
  if (typeof course === 'string' && url.startsWith('file')) return null;
  return { lessonId: getSearchParams(url, 'lessonId'), courseId: getSearchParams(url, 'courseId') };
}

function parseRecord(value: unknown): string | Record<string, unknown> {
  if (typeof value !== 'string') return (value ?? {}) as Record<string, unknown>;
  const parsedValue = parseJson<unknown>(value, value);
  return typeof parsedValue === 'object' && parsedValue !== null
    ? (parsedValue as Record<string, unknown>)
    : value;
}

/** A test environment has a configuration host of its own: "https://dremconf-a.test" beside "https://www-a.test". */
function ruleHostOf(appHost: string): string {
  const { hostname } = URL.canParse(appHost) ? new URL(appHost) : { hostname: '' };
  if (hostname !== endpoints.testDomain && !hostname.endsWith(`.${endpoints.testDomain}`)) return apis.CLOUD;
  return appHost.replace(hostname.split('-', 1)[0]!, 'dremconf');
}

export const doubleCloud = new DoubleCloudRules({
  store: ruleStore,
  file: new RulesFile(join(APP_LOCAL_TEMP_PATH, 'rules.tmp')),
  request: async (url, fields) => {
    const headers = { 'Content-Type': 'application/x-www-form-urlencoded' };
    const body = new URLSearchParams(fields).toString();
    const response = await netRequest(url, { method: 'POST', headers, body });
    // An overloaded host sends an error page. That counts as silence, so that students can still enter their class.
    return parseJson(await response.text(), null, error =>
      DoubleCloudLog.error('no rules:', messageOf(error)),
    );
  },
  isOffline: () => appState.getState(STATE.APP.IS_ONLINE) === 'offline',
  hasNetwork: () => baseCheckWork.checkHttpStatus(),
  readAppInfo: () => (localData.get(LocalDataKey.APP_INFO) ?? {}) as Record<string, string | number>,
  now: Date.now,
});
