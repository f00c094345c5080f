/** Opens overlays for the classroom page. Each method adds the class data that its overlay needs. */
import type { PageDialogOptions } from '../../../src/bridge/page/room/native-ui';
import { tableOf } from '../../../src/vocabulary/table';
import type { RoomCommonData } from '../data/common-data';
import { EventBus } from '../kernel/event-bus';
import type { RoomHost } from '../kernel/host';
import { RoomLogger } from '../kernel/logger';
import type { Room } from '../room';
import { emitReturnData } from '../store/store-sync';
import {
  isAIAccompany,
  isDigitalHumanProgressBar,
  isNewInteractResultOn,
  isNewLabelResultOn,
} from '../store/switches';
import { RoomBusEvent } from '../vocabulary/bus-events';
import { sourceType } from '../vocabulary/class-data';
import { HybridActionName } from '../vocabulary/hybrid-actions';
import {
  AiTipsKind,
  COMMON_UI_KEY_CODE_RESET,
  CommonUIEvent,
  CommonUIType,
  transientSingleTypes,
} from '../vocabulary/overlays';
import { RoomViewEvent } from '../vocabulary/view-events';
import {
  aiTipsBounding,
  avoidOverlap,
  type Bounding,
  EMPTY_AREA,
  energyBounding,
  OverlayAreas,
} from './areas';
import { CommonUIHub } from './overlay-hub';
import type { CommonUIBV, EventRules } from './overlay-view';
import type { RoomThemes } from './themes';

type Params = Record<string, unknown>;
interface ToastMessage {
  msg?: string;
  isProxy?: boolean;
  [option: string]: unknown;
}
export interface OverlayDialogOptions extends PageDialogOptions {
  name?: string;
  /** Whether the client draws the dialog itself, which it does unless told otherwise. */
  useEV2Client?: boolean;
  [option: string]: unknown;
}
/** Rules for an overlay's events. `getView` returns null until the overlay's view has been created. */
type Rules = (getView: () => CommonUIBV | null) => EventRules;
interface OpenOptions {
  name?: string;
  rules?: Rules;
  /** The default is the whole window. */
  bounding?: Bounding;
}

const LOG_PREFIX = '[common-ui-hub] ';
const NAME_RANGE = 1000;
const DIALOG_NAME_RANGE = 10_000;

const log = (...values: unknown[]) => RoomLogger.info('pages', ...values);
const logError = (...values: unknown[]) => RoomLogger.error('pages', ...values);

/** Reads the value at each call, until there is one worth caching. */
function withCache<Value>(read: () => Value, isCacheable: (value: Value) => boolean = Boolean): () => Value {
  let cache: { value: Value } | undefined;
  return () => {
    const value = cache ? cache.value : read();
    if (isCacheable(value)) cache = { value };
    return value;
  };
}
const isDefined = (value: unknown) => value !== undefined && value !== null;

export class CommonUIApi {
  private readonly useClientUI = transientSingleTypes.includes('Dialog');
  private commonParams: Params | undefined;
  private helpCenterOpening: Promise<CommonUIBV | null> = Promise.resolve(null);

  private readonly host: RoomHost;
  private readonly classData: RoomCommonData;
  private readonly events: EventBus;
  private readonly areas: OverlayAreas;
  readonly commonUIHub: CommonUIHub;

  constructor(
    { host, data }: Pick<Room, 'host' | 'data'>,
    private readonly themes: RoomThemes,
  ) {
    this.host = host;
    this.classData = data;
    this.events = new EventBus(host.invokeEmitOn);
    this.areas = new OverlayAreas(host);
    this.commonUIHub = new CommonUIHub(host, data);
  }

  getScoreStatus = withCache(() => this.classData.getScoreStatus?.());
  getGroupId = withCache(() => this.classData.getGroupId());
  getInitData = withCache(() => this.classData.getInitData());
  getCurrentRoom = withCache(() => this.classData.getCurrentRoom());
  getLessonId = withCache(() => this.classData.getLessonId());
  getCourseId = withCache(() => this.classData.getCourseId());
  getLiveRoomId = withCache(() => this.classData.getLiveRoomId());
  getLowDevice = withCache(() => this.classData.getLowDevice(), isDefined);
  getEnhancedLabel = withCache(() => isNewLabelResultOn(this.classData), isDefined);
  getEnhancedFeedbackStatus = withCache(() => isNewInteractResultOn(this.classData), isDefined);
  getAIAccompanyStatus = withCache(() => isAIAccompany(this.classData), isDefined);

  /** Listens to the events by which other pages of the window ask for overlays, for as long as this page lives. */
  createCommonUiBv(): void {
    const { invokeEmitOn } = this.host;
    invokeEmitOn.on(CommonUIEvent.createCommonUiBv, (request: { type?: string; param: ToastMessage }) => {
      log(`${LOG_PREFIX}createCommonUiBv`, request);
      if (request?.type === 'Toast') this.genToast(request.param);
    });
    invokeEmitOn.on(COMMON_UI_KEY_CODE_RESET, kind => this.commonUIHub.keyCodeReset(kind));
    const closeChat = () => this.events.$emit(RoomBusEvent.ON_CLOSE_CLICK);
    this.events.$on(RoomBusEvent.BIND_CLOSE_CHATBV, ({ isBind }: { isBind: boolean }) => {
      log(`${LOG_PREFIX}绑定chatbv事件`, isBind);
      if (isBind) document.body.addEventListener('mousedown', closeChat);
      else document.body.removeEventListener('mousedown', closeChat);
    });
    this.destroyAll();
  }

  destroyAll(): void {
    this.host.invokeEmitOn.on(RoomViewEvent.closeAllUiBv, () => this.commonUIHub.destroyAllUI());
  }

  /** A page in a frame has no toasts: it asks the page that shows them. */
  toast(message: string | ToastMessage | null): void {
    if (typeof message === 'object' && message?.isProxy) {
      this.host.invokeEmitOn.emit(CommonUIEvent.createCommonUiBv, { type: 'Toast', param: message });
    } else this.genToast(message);
  }

  genToast(message: string | ToastMessage | null): void {
    console.log('[toast]', message);
    try {
      this.host.clientUI.toast(message as string);
    } catch (error) {
      logError(LOG_PREFIX, String(error), 'toastSize-error');
    }
  }

  /** The client's own dialog, or an overlay where that fails or isn't wanted. */
  async dialog({ useEV2Client = this.useClientUI, ...options }: OverlayDialogOptions): Promise<unknown> {
    if (useEV2Client) {
      try {
        return this.host.clientUI.dialog({ title: '提示', ...options });
      } catch (error) {
        logError(`${LOG_PREFIX}useEV2Client dialog has error`, error);
      }
    }
    const name = options.name || createName('dialog', DIALOG_NAME_RANGE);
    return this.open('Dialog', options, {
      name,
      rules: getView => {
        const createClickHandler = (button: keyof PageDialogOptions, eventLabel: string) => async () => {
          const close = () => getView()?.destroy(name);
          const { onClick } = (options[button] ?? {}) as { onClick?(close: () => void): unknown };
          await (onClick ? onClick(close) : close());
          log(LOG_PREFIX, getView()?.name, eventLabel);
        };
        return {
          onConfirmClick: withLoggedErrors(createClickHandler('confirmBtn', 'onConfirmClick-dialog')),
          onCloseClick: withLoggedErrors(createClickHandler('closeBtn', 'onCloseClick-dialog')),
        };
      },
    });
  }

  async preload(): Promise<void> {
    const bounding = await this.defaultSize();
    await this.commonUIHub.preload({ name: createName('preload', DIALOG_NAME_RANGE), params: {}, bounding });
    log(`${LOG_PREFIX}preload 创建成功`);
  }

  async screenShotAnimation(base64: string): Promise<void> {
    const params = { base64, screenBounding: this.areas.getCoursewareArea() };
    await this.open('ScreenshotAnimation', params);
  }

  async resultFeedback(params: Params): Promise<void> {
    const { label = [] } = (this.getInitData()?.appConfig ?? {}) as { label?: unknown[] };
    Object.assign(params, {
      appConfig: { label },
      scoreStatus: this.getScoreStatus(),
      currentRoom: this.getCurrentRoom(),
      hasThemePath: this.themes.getThemePath(sourceType.skinInClass),
      lessonId: this.getLessonId(),
      courseId: this.getCourseId(),
      skin: this.themes.getSkinResultView(),
      primarySkinKey: String(this.getLiveRoomId()),
      currency: this.themes.getCurrencyInfo(),
    });
    const rules = this.createFeedbackRules(
      params,
      'resultFeedback-resultFeedbackFinish',
      'resultFeedback-onCloseClick',
    );
    await this.open('ResultFeedback', params, { rules });
  }

  async enhancedFeedback(params?: Params): Promise<void> {
    if (!params) {
      log(`${LOG_PREFIX}enhancedFeedback params is empty`);
      return;
    }
    Object.assign(params, {
      hasThemePath: this.themes.getThemePath(sourceType.skinInClass),
      lessonId: this.getLessonId(),
      courseId: this.getCourseId(),
      skinOptions: this.themes.getSkinEnhancedFeedback(),
      isEnhancedLabel: this.getEnhancedLabel(),
      isLowDevice: this.getLowDevice(),
      currency: this.themes.getCurrencyInfo(),
      isAIAccompany: this.getAIAccompanyStatus(),
    });
    const rules = this.createFeedbackRules(
      params,
      'enhancedFeedback finish',
      'enhancedFeedback-onCloseClick',
    );
    await this.open('EnhancedFeedback', params, { rules });
  }

  /** Opens the help centre only if it isn't open, however often the student presses. */
  async helpCenter(): Promise<void> {
    const previousOpening = this.helpCenterOpening.catch(() => null);
    this.helpCenterOpening = previousOpening.then(async view => {
      const isOpen = view && !view.isDestoryed && (await view.getStatus({ name: view.name }));
      return isOpen ? view : this.openHelpCenter();
    });
    await this.helpCenterOpening;
  }

  private async openHelpCenter(): Promise<CommonUIBV | null> {
    const hideForceClose = isDigitalHumanProgressBar(this.classData);
    const params = { skin: this.themes.getSkinDialog(), hideForceClose };
    return this.open('HelpCenter', params);
  }

  async energyShow(params: Params): Promise<void> {
    log(`${LOG_PREFIX}[energyShow]: `, params);
    params.groupId = this.getGroupId();
    await this.open('EnergyShow', params, { bounding: energyBounding(await this.defaultSize()) });
  }

  async aiTipsShow(params: Params): Promise<void> {
    const name = params.fun === AiTipsKind.MultiInactive ? 'aiMultiInactiveIpLot' : 'aiErrorNoteIpLot';
    const skinAssets = await this.themes.getOuterLottie({ name, sourceType: sourceType.aiBanXue });
    Object.assign(params, {
      skinAssets,
      courseId: this.getCourseId(),
      lessonId: this.getLessonId(),
      isLowDevice: this.getLowDevice(),
    });
    log(`${LOG_PREFIX}[aiTipsShow]: `, params.fun);
    const bounding = avoidOverlap(await this.readEnergyBoardArea(), this.aiTipsBounding());
    await this.open('AiTips', params, { bounding });
  }

  /** The area of the energy board. It covers tips: older overlays lie above newer ones. */
  private async readEnergyBoardArea(): Promise<Bounding> {
    const view = this.commonUIHub.singleResidentInstance.get('EnergyShow');
    return (await view?.readBounding()) ?? EMPTY_AREA;
  }

  async cameraUpload(params: Params, callback?: (photo: unknown) => void): Promise<void> {
    log(`${LOG_PREFIX}[cameraUpload]: `, JSON.stringify(params));
    const copy = { ...params, skin: this.themes.getSkinCameraUpload() };
    await this.open('CameraUpload', copy, {
      rules: getView => ({
        onConfirmClick: withLoggedErrors(async (photo: unknown) => {
          log(`${LOG_PREFIX}拍照以后回调 ReturnData cameraUpload`, photo, 'cameraUploadBox-onConfirmClick');
          try {
            if (callback) callback(photo);
            else emitReturnData(HybridActionName.cameraUpload, photo, this.host.invokeEmitOn);
          } finally {
            await getView()?.destroy();
          }
        }),
      }),
    });
  }

  async singlePraise(params: Params): Promise<void> {
    if (this.getEnhancedFeedbackStatus()) return this.enhancedPraise(params);
    log(`${LOG_PREFIX}[SinglePraise]: `, params);
    await this.open('SinglePraise', params);
  }

  async enhancedPraise(params: Params): Promise<void> {
    log(`${LOG_PREFIX}[EnhancedPraise]: `, params);
    const copy = {
      ...params,
      isLowDevice: this.getLowDevice(),
      hasThemePath: this.themes.getThemePath(sourceType.skinInClass),
      skin: this.themes.getSkinEnhancedPraise(),
    };
    await this.open('EnhancedPraise', copy);
  }

  async knockblackboard(params: Params): Promise<void> {
    log(`${LOG_PREFIX}[Knockblackboard]: `, params);
    await this.open('Knockblackboard', params);
  }

  async bigSkill(params: Params): Promise<void> {
    log(`${LOG_PREFIX}[BigSkill]: `, params);
    await this.open('BigSkill', params);
  }

  defaultSize(): Promise<Bounding> {
    return this.areas.getWindowArea();
  }

  aiTipsBounding(): Bounding {
    return aiTipsBounding(this.areas.getCoursewareArea());
  }

  /** Where the overlays of each kind lie. */
  async UIDefaultBounding(): Promise<Record<CommonUIType, Bounding>> {
    const windowArea = await this.defaultSize();
    return {
      ...tableOf(Object.values(CommonUIType), () => windowArea),
      EnergyShow: energyBounding(windowArea),
      AiTips: this.aiTipsBounding(),
    };
  }

  /** The facts of the class that requests of classroom pages carry. */
  getCommonParams(): Params {
    const { classData } = this;
    const policy = classData.getPolicy();
    this.commonParams ??= {
      appConfig: this.getInitData()?.appConfig ?? {},
      uid: classData.getUid(),
      lessonId: this.getLessonId(),
      courseId: this.getCourseId(),
      pathInfo: classData.getPathInfo(),
      liveRoomId: this.getLiveRoomId(),
      extData: classData.getStuExtData(),
      currentRoom: this.getCurrentRoom(),
      policy: typeof policy === 'object' ? JSON.stringify(policy) : policy,
      pathMode: classData.getPathMode() || '',
    };
    return this.commonParams;
  }

  /** Pixels of a text in the given font. */
  getTextWidth(text: string, font: string): number {
    const context = document.createElement('canvas').getContext('2d');
    if (!context) return 200;
    context.font = font;
    return context.measureText(text).width;
  }

  private async open(
    type: CommonUIType,
    params: Params,
    { name = createName(prefixOf(type), NAME_RANGE), rules, bounding }: OpenOptions = {},
  ): Promise<CommonUIBV | null> {
    let view: CommonUIBV | null = null;
    const eventRules = rules?.(() => view);
    bounding ??= await this.defaultSize();
    view = await this.commonUIHub.instance({ name, params, bounding, eventRules }, type);
    return view;
  }

  /** Feedback on an answer: the lesson goes on when it has closed. */
  private createFeedbackRules(params: Params, finishedText: string, closedText: string): Rules {
    return getView => ({
      onCloseClick: withLoggedErrors(async () => {
        const { resultFeedbackFinish } = params;
        try {
          if (typeof resultFeedbackFinish === 'function') {
            log(LOG_PREFIX + finishedText);
            resultFeedbackFinish();
          }
        } finally {
          log(LOG_PREFIX, getView()?.name, closedText);
          await getView()?.destroy();
        }
      }),
    });
  }
}

/** Logs an error in the rule of an overlay's opener, so that later events still arrive. */
function withLoggedErrors<Args extends unknown[]>(rule: (...args: Args) => Promise<void>) {
  return (...args: Args): void => {
    rule(...args).catch(error => logError(LOG_PREFIX, error));
  };
}

function prefixOf(type: CommonUIType): string {
  return type === 'AiTips' ? 'aiTipsShow' : type[0]!.toLowerCase() + type.slice(1);
}

let lastNumber = Math.floor(Math.random() * DIALOG_NAME_RANGE);

/** Two overlays that are open at the same time must not share a name: the second would never show. */
function createName(prefix: string, range: number): string {
  lastNumber += 1;
  return `${prefix}_${lastNumber % range}`;
}
