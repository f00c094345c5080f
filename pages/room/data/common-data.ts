/**
 * `CommonData`: where the pages of a classroom read the data of their class. It wraps the host object's data, or
 * default data if there is none. Values that don't change during a class are cached, and missing ids are read from
 * localStorage.
 */
import { createOwnClassData } from '../../../src/bridge/page/room/own-class-data';
import type { RoomHost } from '../kernel/host';
import { isEnterPage, RoomEnv } from '../kernel/room-env';
import { DEFAULT_CLASS_DATA } from './default-class-data';
import { type Interaction, interactionOf, type Settings } from './interaction';
import { RoomStorageKey } from './storage';

/** Members that older clients may lack. */
interface NewerMembers {
  getEnterRoomConfig(): { pageConfig?: Record<string, string> } | undefined;
  getGrayConfig(): Settings | undefined;
  getScoreStatus(): number | undefined;
  getIsPowerMode(): boolean;
  getVersionCode(): number;
  getLbpSignalPath(): unknown;
  getThemePathById(primaryKey: string, sourceType: number): string | undefined;
  getThemeFileById(fileName: string, primaryKey: string, sourceType: number): unknown;
}
/** Members that look up one entry of a table. */
type Lookups = { getInteractConf(key: string): Interaction; getStyleConfValue(key: string): Settings };
export type RoomCommonData = Omit<ReturnType<typeof createOwnClassData>, keyof (Lookups & NewerMembers)> &
  Lookups &
  Partial<NewerMembers>;

/** Getters whose value is cached for as long as the page lives. Empty values, 0 and false are read again. */
const CACHEABLE_GETTERS: readonly string[] = [
  'getAppId',
  'getBaseData',
  'getQualityCheck',
  'getUid',
  'getUiConfig',
  'getVersionName',
  'getVersionCode',
  'getCourseId',
  'getCurrentRoom',
  'getClassId',
  'getCocosCoursePath',
  'getClassCommonData',
  'getEnterRoomConfig',
  'getMixRoomVideoInfo',
  'getSignalrestore',
  'getStuExtData',
  'getStreamRoomId',
  'getScSData',
  'getScissorInfo',
  'getStreamConf',
  'getScoreStatus',
  'getStyleConfAll',
  'getStudentTplConfAll',
  'getInteractConfAll',
  'getGrayConfig',
  'getPolicy',
  'getPathInfo',
  'getPathMode',
  'getLessonId',
  'getLiveStage',
  'getLessonName',
  'getLiveRoomExtraInfo',
  'getLbpSignalPath',
  'getRoomInfoData',
  'getToken',
  'getTeachingType',
];

const NO_NEW_SOCKET = { __FECONFIG__: { ENABLE_NSOCK: false } };

type Member = (...args: unknown[]) => unknown;
type Target = Record<string, unknown>;

interface PageFacts {
  /** The page that leads into the class, where the data still changes: nothing is cached there. */
  isEnterPage: boolean;
  isTestEnv: boolean;
}

export class CommonDataReader {
  readonly cache = new Map<string, unknown>();
  private readonly readCounts = new Map<string, number>();
  private readonly cacheHitCounts = new Map<string, number>();
  private readonly cacheableGetters: ReadonlySet<string>;
  private readonly pageName = location.pathname.replace('/', '').replace('.html', '');

  constructor(
    private readonly target: Target,
    private readonly facts: PageFacts,
  ) {
    this.cacheableGetters = new Set(facts.isEnterPage ? [] : CACHEABLE_GETTERS);
  }

  /** The member as the page sees it. */
  getMember(name: string): unknown {
    this.count(this.readCounts, name);
    const fallback = this.fallbacks[name];
    if (fallback) return () => this.readCached(name, fallback);
    const lookup = this.lookups[name];
    if (lookup) return (key: string) => lookup(key);
    return this.cacheableGetters.has(name) ? this.createCachedGetter(name) : this.getTargetMember(name);
  }

  /** For developers: which getters are read how often, and which of them still reach the host. */
  countSort() {
    const sortCounts = (counts: Map<string, number>) =>
      [...counts].map(([key, count]) => ({ key, count })).sort((a, b) => b.count - a.count);
    const all = sortCounts(this.readCounts);
    const remote = all.map(({ key, count }) => ({ key, count: count - (this.cacheHitCounts.get(key) ?? 0) }));
    return { current: this.cache, all, memery: sortCounts(this.cacheHitCounts), remote };
  }

  private getTargetMember(name: string): unknown {
    const member = this.target[name];
    return typeof member === 'function' ? member.bind(this.target) : member;
  }

  private createCachedGetter(name: string): unknown {
    const member = this.target[name];
    const reason = getUncacheableReason(member);
    if (!reason) return () => this.readCached(name, () => this.readFromTarget(name));
    if (!this.cache.has(name)) {
      console.warn(`[CommonData] page = ${this.pageName} function = ${name} 不代理：因为${reason}`);
    }
    return this.getTargetMember(name);
  }

  private readCached(name: string, read: () => unknown): unknown {
    if (this.cache.has(name)) {
      this.count(this.cacheHitCounts, name);
      return this.cache.get(name);
    }
    const value = read();
    if (value && this.cacheableGetters.has(name)) this.cache.set(name, value);
    return value;
  }

  private readFromTarget(name: string): unknown {
    const prefix = `[CommonData] page = ${this.pageName} function = ${name}`;
    try {
      const value = (this.target[name] as Member)();
      console.log(`${prefix} 从端获取的值 =`, name === 'getToken' ? '***' : value);
      return value;
    } catch (error) {
      console.error(`${prefix} 出错`, error);
      return null;
    }
  }

  /** Getters with a fallback. A page beside the classroom finds the ids in the storage that both share. */
  private readonly fallbacks: Readonly<Record<string, () => unknown>> = {
    getUid: () => this.readId('getUid', RoomStorageKey.GLOBAL_USER_UID, true),
    getLessonId: () => this.readId('getLessonId', RoomStorageKey.GLOBAL_LESSON_ID),
    getCourseId: () => this.readId('getCourseId', RoomStorageKey.GLOBAL_COURSE_ID),
    getLiveRoomId: () => this.readId('getLiveRoomId', RoomStorageKey.GLOBAL_LIVE_ROOM_ID),
    getTraceID: () => '',
    getScSData: () => this.readSocketParameters(),
    getMyData: () => this.readMyData(),
  };

  private readId(name: string, storageKey: string, canReadStoredOnError = false): unknown {
    const prefix = `[CommonData]: function = ${name}`;
    const readStoredId = () => Number(localStorage.getItem(storageKey) ?? 0);
    try {
      const value = (this.target[name] as Member)();
      if (value) {
        console.log(`${prefix} from CommonData`, this.pageName, value);
        return value;
      }
    } catch (error) {
      console.error(`${prefix} 出错`, error);
      return canReadStoredOnError ? readStoredId() : 0;
    }
    const value = readStoredId();
    console.log(`${prefix} from localStorage`, this.pageName, value);
    return value;
  }

  private readSocketParameters(): unknown {
    try {
      const parameters = (this.target.getScSData as Member)('websocket') as Settings;
      return { ...parameters, ...NO_NEW_SOCKET };
    } catch (error) {
      console.error('[CommonData]: function = getScSData 出错, scsData 获取有问题', error);
      return NO_NEW_SOCKET;
    }
  }

  private readMyData(): unknown {
    const uid = (this.getMember('getUid') as Member)();
    const unknownStudent = { studentUid: uid, pullAddress: uid, studentName: '' };
    const logFailure = (reason: string) => console.log('[CommonData]: function = getMyData 出错', reason);
    try {
      const users = (this.getMember('getUserList') as Member)() as Settings[];
      if (users.length === 0) logFailure('userList 为空 可能有问题');
      const me = users.find(({ studentUid }) => String(studentUid) === String(uid));
      if (users.length > 0 && !me) logFailure('找不到自己 pullAddress 可能有问题');
      return me ?? unknownStudent;
    } catch (error) {
      console.error('[CommonData]: function = getMyData 出错', error);
      return unknownStudent;
    }
  }

  /** One entry of a whole table, which comes from the cache. */
  private readonly lookups: Readonly<Record<string, (key: string) => unknown>> = {
    getStyleConfValue: key => this.readTableEntry('getStyleConfValue', 'getStyleConfAll', key),
    getStudentTplConf: key => this.readTableEntry('getStudentTplConf', 'getStudentTplConfAll', key),
    getInteractConf: key => {
      const entry = interactionOf(this.readTable('getInteractConfAll'), key);
      this.count(this.cacheHitCounts, entry.name);
      this.logLookup('getInteractConf', key, entry);
      return entry;
    },
  };

  private readTableEntry(name: string, tableName: string, key: string): unknown {
    this.count(this.cacheHitCounts, name);
    this.logLookup(name, key);
    return this.readTable(tableName)[key] || {};
  }

  private readTable(name: string): Settings {
    return ((this.getMember(name) as Member)() ?? {}) as Settings;
  }

  private logLookup(name: string, key: string, entry?: Interaction): void {
    if (!this.facts.isTestEnv) return;
    console.log(`[CommonData]: ${name} from proxyArgFnHandler key =`, key, ...(entry ? [entry] : []));
  }

  private count(counts: Map<string, number>, name: string): void {
    if (this.facts.isTestEnv) counts.set(name, (counts.get(name) ?? 0) + 1);
  }
}

/** Texts of the log, as developers search for them. The second one means that the member is no function. */
function getUncacheableReason(member: unknown): string | undefined {
  if (!member) return '属性不存在';
  if (typeof member !== 'function') return '是函数方法';
  return member.length > 0 ? '函数方法有入参' : undefined;
}

export function createCommonData(reader: CommonDataReader, target: object): RoomCommonData {
  const get = (_target: object, name: string | symbol) =>
    typeof name === 'string' ? reader.getMember(name) : Reflect.get(target, name);
  return new Proxy(target, { get }) as RoomCommonData;
}

/** Made once in a page, which reads everything through it. */
export function readCommonData(host: Pick<RoomHost, 'CommonData'>): RoomCommonData {
  const target = host.CommonData || createOwnClassData(DEFAULT_CLASS_DATA);
  const isTestEnv = RoomEnv.isTestEnv();
  const reader = new CommonDataReader(target as Target, { isEnterPage: isEnterPage(), isTestEnv });
  if (isTestEnv) Object.assign(globalThis, { _CommonDataCountSort: () => reader.countSort() });
  return createCommonData(reader, target);
}
