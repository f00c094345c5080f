/** The class-session data as pages and main process hold it; imports nothing that only one of them has. */

import type { Transferable } from '../../shell/types';
import {
  CloudRulesKey,
  type InteractConfKey,
  LocalDataKey,
  OSKAL_KEY,
  type StudentTplConfKey,
  type StyleConfKey,
  SwitchStatus,
} from '../../vocabulary';
import { parseJson } from '../../vocabulary/parse-json';
import type { KeyValueStore } from '../store/store-document';
import { isObject } from '../tools/type-guards';
import { CommonDataFields } from './common-data-fields';
import { CommonStore, LCS_WEBSOCKET } from './common-store';

/** General-data names that several readers share. */
export const COMMON_BIZ_KEY = { OPERATED_SIGNAL_CACHE_KEY: 'OPERATED_SIGNAL_CACHE_KEY' } as const;

const ROOM_THEME_TYPE = 11;
const MIX_ROOM = { live: 1, recordedBroadcast: 2, replay: 3 };

export interface InteractConf {
  name: string;
  valid: SwitchStatus;
  value: Transferable;
}

export interface CommonDataHost {
  /** In the main process the runtime configuration; a page sets its own. */
  runtimeConfig?: object;
  /** Sends the page's execute-method request; the main process has none. */
  executeMethod?: (request: { method: string; options: object }) => Promise<{ data: Transferable }>;
}

const toFlag = (isOn: unknown) => (isOn ? 1 : 0);

/**
 * What is known about the current class and room. Nothing is kept here: each access reads or writes the persisted
 * store, so every process sees the latest value, and the last class's values outlive the client. What is read is a
 * copy; a change counts once the whole value is assigned again.
 */
export class LocalCommonData extends CommonDataFields {
  runtimeConfig: Transferable;
  overShadeFunctions: { name: string; fn: (remaining: number) => void }[] = [];
  private readonly commonStore: CommonStore;

  constructor(
    private readonly localData: KeyValueStore,
    private readonly host: CommonDataHost = {},
  ) {
    const commonStore = new CommonStore(localData);
    super(commonStore);
    this.commonStore = commonStore;
    this.runtimeConfig = host.runtimeConfig ?? {};
  }

  /** Takes any key. The fields are stored under the same keys. */
  getGeneralData(key: string): Transferable {
    return this.commonStore.getLocalData(key);
  }
  setGeneralData(key: string, data: Transferable): Transferable {
    this.commonStore.setLocalData(key, data);
    return data;
  }

  // --- template, interaction and style configuration

  setStudentTplConf(template: Transferable): void {
    this.studentTplConf = template;
    this.setInteractConfAll();
    this.setStyleConfAll();
    this.setTeachingType();
  }
  getStudentTplConfAll(): Transferable {
    return this.studentTplConf;
  }
  getStudentTplConf(key: StudentTplConfKey): Transferable {
    return this.studentTplConf?.[key];
  }

  setInteractConfAll(): void {
    const text = this.getStudentTplConf('interactConf');
    if (text) this.interactConfAll = parseConfiguration(text, '[CommonData] 互动-配置信息');
  }
  getInteractConf(key: InteractConfKey): InteractConf {
    const missingConf = { name: `字段不存在-${key}`, valid: SwitchStatus.HIDE, value: {} };
    const { name, valid, value } = this.interactConfAll?.[key] ?? missingConf;
    console.log('[CommonData] 互动-指定互动-配置信息 name valid value', name, valid, value);
    return { name, valid, value: parseJson(value, {}) };
  }

  setStyleConfAll(): void {
    const text = this.getStudentTplConf('styleConf');
    if (text) this.styleConf = parseConfiguration(text, '[CommonDta] 端-配置信息');
  }
  getStyleConfValue(key: StyleConfKey): Transferable {
    const styles = this.styleConf;
    console.log('[CommonDta] 端-指定信息-所有配置信息', styles);
    return styles?.[key] || {};
  }

  setTeachingType(): void {
    this.teachingType = this.getInteractConf('teach_type').value?.teachType;
  }

  // --- what kind of room it is

  HALF_LIVE(): boolean {
    return [7, 8].includes(this.getCurrentRoomType());
  }
  IS_MATH(): boolean {
    return [5, 7].includes(this.getCurrentRoomType());
  }
  IS_LBP(): boolean {
    return this.getCurrentRoomType() === 11;
  }
  IS_LIVE(): boolean {
    return this.getMixRoomType() === MIX_ROOM.live;
  }
  IS_REPLAY(): boolean {
    return this.getMixRoomType() === MIX_ROOM.replay;
  }
  IS_LBP_AND_REPLAY(): boolean {
    return this.IS_REPLAY() || this.getMixRoomType() === MIX_ROOM.recordedBroadcast;
  }
  isTeamTwo(): boolean {
    return this.getSwitchConfig('Groupv2pk')?.status === 1;
  }
  isTeamTwoPlayback(): boolean {
    return this.playData?.groupV2PKGray === 1;
  }
  isSitRoom43(): boolean {
    return Boolean(this.roomRatioValue?.isSitRoom43);
  }
  isSitRoom169(): boolean {
    return Boolean(this.roomRatioValue?.isSitRoom169);
  }
  canLoadModule(_name: string): boolean {
    return true;
  }
  getLiveRoomId(): number {
    return Number(this.liveRoomId);
  }
  getMixRoomType(): number {
    return Number(this.mixRoomType);
  }

  // --- records of the room

  getMyData(): Transferable {
    const { uid, userList } = this;
    return Array.isArray(userList) ? userList.find(user => user?.studentUid === uid) : undefined;
  }

  getSwitchConfig(name?: string): Transferable {
    const list = this.switchConfig;
    if (!name) return list;
    return Array.isArray(list) ? list.find(entry => entry?.name === name) : undefined;
  }
  setSwitchConfig(list: Transferable): void {
    this.switchConfig = list;
  }
  getInitSwitchConfig(name?: string): Transferable {
    return this.getSwitchConfig(name);
  }
  setInitSwitchConfig(list: Transferable): void {
    this.setSwitchConfig(list);
  }

  getScSData(version?: string): Transferable {
    console.log('getScSData', version);
    return version ? structuredClone(LCS_WEBSOCKET) : this.scsData;
  }

  setStreamConf(streamConf: Transferable): void {
    this.setAppId(streamConf?.appId);
    this.setToken(streamConf?.token);
    this.setStreamRoomId(streamConf?.streamRoomId);
    this.streamConf = streamConf;
  }

  getMixRoomVideoInfo(): Transferable {
    return this.getGeneralData('mixRoomVideoInfo');
  }
  setMixRoomVideoInfo(video: Transferable): void {
    this.setGeneralData('mixRoomVideoInfo', video);
    this.currentPlaybackProgress = video?.currentVideoProgress;
    this.maxPlaybackProgress = video?.maxVideoProgress;
    this.isFinishLesson = video?.isFinishLesson;
    this.isFinishBox = video?.isFinishBox;
  }
  getMixRoomStepType(): Transferable {
    return this.getGeneralData('mixRoomStepType');
  }
  setMixRoomStepType(value: Transferable): void {
    this.setGeneralData('mixRoomStepType', value);
  }

  getEnterRoomConfig(): { flow: Transferable; pageConfig: Transferable } {
    return { flow: this.enterRoomFlowConfig, pageConfig: this.enterRoomPageConfig };
  }
  getLiveRoomExtraInfo(): string {
    return this.commonStore.formatterStringifyData(this.liveRoomExtraInfo);
  }
  getClassCommonData(): string {
    return this.commonStore.formatterStringifyData(this.classCommonData);
  }
  getCocosUrl(): Transferable {
    return this.cocosUrl || this.cocosFeUrl;
  }

  setScissorInfo(value: Transferable): void {
    if (value) this.scissorInfo = value;
  }
  getScissorInfo(): Transferable {
    const info = this.scissorInfo;
    if (!info) return {};
    if (typeof info !== 'string') return info;
    // Reading the field has parsed it once already. If it is still a string, it may be JSON within JSON.
    return parseJson(info, undefined, () => console.error('The cropping data is no JSON:', info));
  }

  /** Takes over what a status message of the class says about the room and its members. */
  updateInitDataStatus(payload: Transferable): void {
    if (Object.hasOwn(payload, 'livingScenes')) {
      this.initRoomData = { ...this.initRoomData, livingScenes: payload.livingScenes };
    }
    if (Object.hasOwn(payload, 'status')) {
      this.CURRENT_ROOM = { ...this.CURRENT_ROOM, lessonStatus: payload.status };
    }
    if (Array.isArray(payload.userList)) {
      const users: Transferable[] = this.userList;
      this.userList = users.map((user, index) => ({ ...user, ...payload.userList[index] }));
    }
  }

  // --- signals that the page has consumed

  getOperatedSignIds(key?: string): string {
    return this.commonStore.formatterStringifyData(this.operatedSignIds?.[key || '0']);
  }
  /** Without ids the entry of the key stays as it is. */
  setOperatedSignIds(key: string, ids?: string): void {
    const storedIds = this.operatedSignIds;
    const idsByKey = isObject(storedIds) ? storedIds : {};
    this.operatedSignIds = { ...idsByKey, [ids ? key : '0']: ids || '' };
  }

  // --- entries of the store that other parts of the client write

  getGrayConfig(): Transferable {
    return this.localData.get(LocalDataKey.OSKAL_CONFIG);
  }

  /**
   * Which rooms may use native video rendering. Stores the flags too, and so replaces `USE_D3D`, which the way into
   * class has set if rendering is possible at all.
   */
  getD3DConfig(): { d3d: 0 | 1; d3d_ai: 0 | 1; d3d_replay: 0 | 1; d3d_live: 0 | 1 } {
    const canRender = this.localData.get(LocalDataKey.USE_D3D);
    const switches = this.getGrayConfig() ?? {};
    const d3d = toFlag(canRender && switches[OSKAL_KEY.PC_VIDEO_RENDER_D3D]);
    const d3d_ai = toFlag(canRender && switches[OSKAL_KEY.PC_VIDEO_RENDER_D3D_AI]);
    const d3d_replay = toFlag(canRender && switches[OSKAL_KEY.PC_VIDEO_RENDER_D3D_REPLAY]);
    const d3d_live = toFlag(canRender && switches[OSKAL_KEY.PC_VIDEO_RENDER_D3D_LIVE]);
    this.localData.set(LocalDataKey.USE_D3D, d3d);
    this.localData.set(LocalDataKey.USE_D3D_AI, d3d_ai);
    this.localData.set(LocalDataKey.USE_D3D_REPLAY, d3d_replay);
    this.localData.set(LocalDataKey.USE_D3D_LIVE, d3d_live);
    return { d3d, d3d_ai, d3d_replay, d3d_live };
  }

  getAIConfig(): { enable: 0 | 1; path: Transferable } {
    const { enable_mixroom_ai, mixroom_ai_path } = this.runtimeConfig;
    const isDisabled = this.getGrayConfig()?.[OSKAL_KEY.DISABLED_AI] || this.aiCrash;
    return { enable: toFlag(enable_mixroom_ai && !isDisabled), path: mixroom_ai_path };
  }

  getRuntimeConfig(): Transferable {
    return this.runtimeConfig;
  }
  setRunTimeConfig(config: Transferable): void {
    this.runtimeConfig = config;
  }

  getSharedData(): Transferable {
    return this.localData.get(LocalDataKey.SHARED_DATA);
  }
  /** Merges the data into the stored record or, with `cover`, replaces that record. */
  setSharedData(data: Transferable, config?: { cover?: boolean }): true {
    if (!config?.cover) {
      this.localData.set(LocalDataKey.SHARED_DATA, { ...this.getSharedData(), ...data });
    } else if (isObject(data) || Array.isArray(data)) {
      this.localData.set(LocalDataKey.SHARED_DATA, data);
    } else {
      console.log('Shared data is not supported ', data);
    }
    return true;
  }

  getThemePathById(primaryKey: string | number, sourceType: string | number = ROOM_THEME_TYPE): string {
    try {
      const themes = this.localData.get(LocalDataKey.THEME_CONFIG) as Transferable;
      return themes?.[primaryKey]?.[sourceType] ?? '';
    } catch (error) {
      console.error('皮肤下载getThemePath', error);
      return '';
    }
  }
  async getThemeFileById(
    fileName: string,
    primaryKey: string | number,
    sourceType: string | number = ROOM_THEME_TYPE,
  ): Promise<Transferable> {
    if (!this.host.executeMethod) {
      throw new Error('getThemeFileById 仅在渲染进程使用,主进程使用themeManager._getThemePath方式查询！！');
    }
    const options = { fileName, primaryKey, sourceType };
    return (await this.host.executeMethod({ method: 'getThemeFileById', options })).data;
  }

  /** The rules that a page has stored. If they are empty, the rules in force; if it has stored none, undefined. */
  getDoubleCloudRules(): Transferable {
    const pageRules = this.doubleCloudRules;
    const isEmpty = pageRules === '' || (Array.isArray(pageRules) && pageRules.length === 0);
    const activeRules = isEmpty && this.localData.get(CloudRulesKey.CloudRules);
    return activeRules ? parseJson(activeRules, pageRules) : pageRules;
  }

  getMsgVerId(): Transferable {
    return this.localData.get(`${LocalDataKey.LCS_CONNECT_ID_PREFIX}${this.uid}${this.liveRoomId}`);
  }

  // --- listeners of this process that close what lies over the room, last one first

  addOverShadeListener(name: string, fn: (remaining: number) => void): void {
    if (this.overShadeFunctions.some(listener => listener.name === name)) return;
    this.overShadeFunctions.push({ name, fn });
  }
  overShadeEmiter(): void {
    this.overShadeFunctions.pop()?.fn(this.overShadeFunctions.length);
  }

  private getCurrentRoomType(): number {
    return Number(this.CURRENT_ROOM?.roomType);
  }
}

function parseConfiguration(text: unknown, label: string): Transferable {
  return parseJson<Transferable>(text, {}, () => console.log(`${label} 解析失败`, text)) ?? {};
}
