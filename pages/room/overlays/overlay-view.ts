/** One view over the classroom, in which the overlay page shows what it is handed. */
import type { ViewIdentifier } from '../../../src/vocabulary/contracts/second-generation';
import type { RoomCommonData } from '../data/common-data';
import type { RoomHost } from '../kernel/host';
import { RoomLogger } from '../kernel/logger';
import { HybridActionName } from '../vocabulary/hybrid-actions';
import {
  COMMON_UI_RESIDENT_MULTIPLE,
  COMMON_UI_RESIDENT_SINGLE_,
  type CommonUIEvent,
  type CommonUIResidency,
  type CommonUIType,
  clickThroughTypes,
  OVERLAY_VIEW_TYPE,
  UI_INJECT,
} from '../vocabulary/overlays';
import { RoomViewEvent } from '../vocabulary/view-events';
import type { Bounding } from './areas';

export interface EventSource {
  sourceID?: number;
  sourceContainer?: string;
}
// biome-ignore lint/suspicious/noExplicitAny: every overlay reports a record of its own
export type EventRule = (data: any, source: EventSource) => unknown;
export type EventRules = Partial<Record<CommonUIEvent, EventRule>>;

export interface CommonUIOptions {
  name: string;
  url?: string;
  prop?: CommonUIResidency;
  params: Record<string, unknown>;
  bounding: Bounding;
  eventRules?: EventRules;
}
/** One of the overlays in a view that shows several. */
interface Component {
  eventRules: EventRules;
  isDestoryed: boolean;
}
interface Injection extends ViewIdentifier {
  id: number;
  name: string;
  type: CommonUIType;
  params: Record<string, unknown>;
  bounding: Bounding;
}
interface HostAnswer {
  errNo?: number;
  errMsg?: string;
  data?: { id: number; url?: string; type?: string; bounding: Bounding } | null;
}

/** Ids that the report of a failed overlay names. */
export type ClassIds = 'getLessonId' | 'getCourseId' | 'getUid';

/** Further tries after the first one. */
const MAX_RETRIES = 5;
const log = (...values: unknown[]) => RoomLogger.info('pages', ...values);

export class CommonUIBV {
  /** 0 until the client has answered. */
  id = 0;
  name = '';
  url = '';
  bounding: Bounding = { x: 0, y: 0, width: 0, height: 0 };
  isDestoryed = false;
  prop: CommonUIResidency = 'TransientSingle';
  options: CommonUIOptions | undefined;
  readonly component = new Map<string, Component>();
  private retriesLeft = MAX_RETRIES;

  constructor(
    readonly type: CommonUIType,
    private readonly host: RoomHost,
    private readonly classData: Pick<RoomCommonData, ClassIds>,
  ) {}

  async create(options: CommonUIOptions): Promise<void> {
    if (!this.checkBounding(options.bounding)) {
      log('[common-ui-hub] UIBV_创建参数Bounding有小数');
      return;
    }
    const { bounding, url = '', params } = options;
    this.options = options;
    this.prop = options.prop ?? 'TransientSingle';
    this.name = this.getName(options);
    const { name, type } = this;
    const clickThrough = clickThroughTypes.includes(type);
    const viewOptions = { name, bounding, url, type: OVERLAY_VIEW_TYPE, clickThrough } as const;
    const answer = await this.callHost(() => this.host.bvManager.createBrowserView(viewOptions));
    if (answer.errNo !== 0 || !answer.data) {
      RoomLogger.error('pages', `[common-ui-hub] ${name} 创建失败`, JSON.stringify(answer));
      void this.handlerCreateError(options);
      return;
    }
    const { data } = answer;
    this.id = data.id;
    this.bounding = data.bounding;
    this.url = data.url ?? url;
    // Closed while the client was still making it.
    if (this.isDestoryed)
      await this.callHost(() => this.host.bvManager.destroyBrowserView({ name, id: data.id }));
    else void this.executeCode({ id: data.id, name, type, params, bounding: data.bounding });
  }

  /** The client runs the call once the page has loaded. A page that can't show the overlay takes its view away. */
  async executeCode({ id, name, type, params, bounding }: Injection): Promise<void> {
    params.bounding = bounding;
    const failureReport = {
      name: 'GG9_003',
      hitType: 'Event',
      action: 'loaded',
      params: {
        commonuiname: name,
        commonuitype: type,
        lessonID: String(this.classData.getLessonId()),
        courseID: String(this.classData.getCourseId()),
        studentUid: String(this.classData.getUid()),
      },
    };
    const paramsJson = toJson(params);
    if (paramsJson === undefined) {
      await this.destroy();
      return;
    }
    const callCode = `${UI_INJECT}(${JSON.stringify(name)}, ${JSON.stringify(type)}, ${paramsJson})`;
    const code = `try { ${callCode} } catch (error) {
      console.error(error);
      EV2Client.invokeEmitOn.emit('${HybridActionName.liveNlog}', ${JSON.stringify(failureReport)});
      EV2Client.bvManager.destroyBrowserView(${JSON.stringify({ name, id })});
    }`;
    const answer = await this.callHost(() => this.host.bvManager.executeJavaScript({ name, id, code }));
    // Overlays may carry pictures: their text would fill the log.
    RoomLogger.debug('pages', '[common-ui-hub] UIBV_INJECTCode', name, type, code.length);
    // The answer repeats the code, and with it the picture.
    log('[common-ui-hub] executeCode inject', answer.errNo, answer.errMsg);
  }

  /** A view that stays may have outlived a reload of the classroom: it is taken over and begins anew. */
  async handlerCreateError(options: CommonUIOptions): Promise<void> {
    if (this.isDestoryed) return;
    if (!this.isResident(options) && this.retriesLeft > 0) {
      this.retriesLeft--;
      RoomLogger.warn('pages', '[common-ui-hub] UIBV创建失败, 重试', this.retriesLeft);
      await this.create(options);
      return;
    }
    const { name, type } = this;
    const exists = await this.hasBV({ name });
    log(`[common-ui-hub] ${name} 当前是否已经存在? `, exists);
    if (exists) {
      await this.setVisible();
      // The next overlay may have come meanwhile: then `this.options` has its data.
      const params = { ...(this.options ?? options).params, __reset: true };
      void this.executeCode({ id: this.id, name, type, params, bounding: this.bounding });
    } else if (this.retriesLeft > 0) {
      this.retriesLeft--;
      await this.create(options);
    } else this.giveUp(options);
  }

  /** Whether the window has an overlay's view of this name. If so, this object takes it over. */
  async hasBV({ name }: { name: string }): Promise<boolean> {
    const { errNo, data } = await this.callHost(() => this.host.bvManager.getBrowserViewInfo({ name }));
    if (errNo !== 0 || !data || data.type !== OVERLAY_VIEW_TYPE) return false;
    this.id = data.id;
    this.name = name;
    this.url = data.url ?? '';
    if (this.options) this.bounding = this.options.bounding;
    return true;
  }

  /** Whether the window still has the view. */
  async getStatus(query: { name: string }): Promise<boolean> {
    return this.host.bvManager.hasBrowserView(query).catch(() => false);
  }

  /** Asked of the client, because the student may have folded the overlay. */
  async readBounding(): Promise<Bounding | undefined> {
    const { name } = this;
    const { data } = await this.callHost(() => this.host.bvManager.getBrowserViewInfo({ name }));
    return data?.bounding;
  }

  async update(options: { bounding: Bounding; url?: string }): Promise<void> {
    const { name, id } = this;
    const { errNo } = await this.callHost(() =>
      this.host.bvManager.updateBrowserView({ ...options, name, id }),
    );
    if (errNo === 0) this.bounding = options.bounding;
    log('[common-ui-hub] UIBV_更新');
  }

  setVisible(): Promise<void> {
    return this.setDefaultSize();
  }

  async setDefaultSize(): Promise<void> {
    const { id, name, bounding } = this;
    log('[common-ui-hub] 恢复大小', name);
    const viewOptions = { id, name, bounding };
    const { errNo } = await this.callHost(() => this.host.bvManager.setDefaultSizeBrowserView(viewOptions));
    if (errNo === 0) log(`[common-ui-hub]  ${name} 大小已恢复`);
  }

  /** Empties the view and shrinks it to nothing. It stays loaded for its next overlay. */
  async setMiniSize(): Promise<void> {
    const { id, name } = this;
    log('[common-ui-hub] 最小化', id, name);
    this.host.invokeEmitOn.emit(RoomViewEvent.commonUIClose, { name, all: true });
    await this.callHost(() => this.host.bvManager.setMiniSizeBrowserView({ id, name }));
  }

  close(componentName?: string): Promise<void> {
    log(`[common-ui-hub] UIBV_Close${this.id}${this.name}`);
    return this.destroy(componentName);
  }

  /** A view that stays is never destroyed: it shrinks when it has nothing more to show. */
  async destroy(componentName?: string): Promise<void> {
    const { id, name, prop } = this;
    if (prop === 'TransientSingle') {
      this.isDestoryed = true;
      await this.callHost(() => this.host.bvManager.destroyBrowserView({ name, id }));
      log(`[common-ui-hub] 暂驻容器销毁 UIBV_Destory${id}${name}`);
      return;
    }
    if (prop === 'ResidentMultiple' && componentName) {
      const component = this.component.get(componentName);
      if (component) component.isDestoryed = true;
      this.host.invokeEmitOn.emit(RoomViewEvent.commonUIClose, { name, componentName });
    }
    log(`[common-ui-hub] 常驻容器 ${prop} ${name} 置底`);
    if (prop === 'ResidentSingle' || this.canSetInvisible()) await this.setMiniSize();
  }

  isResident({ prop }: Pick<CommonUIOptions, 'prop'>): boolean {
    return prop === 'ResidentMultiple' || prop === 'ResidentSingle';
  }

  checkBounding(bounding?: Bounding): boolean {
    return Object.values(bounding ?? {}).every(value => value % 1 === 0);
  }

  canSetInvisible(): boolean {
    return [...this.component.values()].every(({ isDestoryed }) => isDestoryed);
  }

  private getName({ prop, name }: CommonUIOptions): string {
    if (prop === 'ResidentMultiple') return COMMON_UI_RESIDENT_MULTIPLE;
    return prop === 'ResidentSingle' ? COMMON_UI_RESIDENT_SINGLE_ + this.type : name;
  }

  private giveUp({ prop }: CommonUIOptions): void {
    const message = `创建失败, 重试 ${this.retriesLeft}次还是失败，退出教室重进吧`;
    RoomLogger.error('pages', `[common-ui-hub] ${this.name} ${message}`);
    if (prop === 'ResidentMultiple') this.host.invokeEmitOn.emit(RoomViewEvent.classRoomBeforeDestroy);
  }

  /** A call that throws is answered like one that the client refuses. */
  private async callHost(call: () => Promise<unknown>): Promise<HostAnswer> {
    try {
      return ((await call()) ?? {}) as HostAnswer;
    } catch (error) {
      return { errNo: 1, errMsg: String(error) };
    }
  }
}

/** Undefined if the record can't be serialised, for example because it is circular. */
function toJson(params: Record<string, unknown>): string | undefined {
  try {
    return JSON.stringify(params);
  } catch (error) {
    RoomLogger.error('pages', '[common-ui-hub] params', error);
    return undefined;
  }
}
