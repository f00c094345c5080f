/**
 * Decides where each overlay is shown, and passes its events to the code that opened it. The overlay's type says which
 * view it gets:
 * - "TransientSingle", nearly all: a view of its own, which ends with it.
 * - "ResidentSingle", the energy board: one view for the type, which shrinks and is used again.
 * - "ResidentMultiple", no type at present (see `multipleResidentType`): a part of one view that all these types share,
 *   which shrinks when it is empty.
 */
import type { RoomCommonData } from '../data/common-data';
import type { RoomHost } from '../kernel/host';
import { RoomLogger } from '../kernel/logger';
import { RoomEnv } from '../kernel/room-env';
import {
  COMMON_UI_MIX_ROOM,
  CommonUIConfig,
  CommonUIEvent,
  type CommonUIResidency,
  CommonUIType,
  CommonUITypeOption,
  multipleResidentType,
  type OverlayVersions,
  type ResidencyTable,
} from '../vocabulary/overlays';
import { type ClassIds, CommonUIBV, type CommonUIOptions, type EventSource } from './overlay-view';

/** The data of an overlay's event. */
interface OverlayNotice {
  type?: CommonUIType | '';
  componentName?: string;
  [detail: string]: unknown;
}
/** The overlay page that ships with the client: its address for views, and its folder on the disk. */
interface ShippedPage {
  path: string;
  localPath: string;
}
interface LocalResource {
  sourceTypeName?: string;
  path?: string;
  localPath?: string;
}

const log = (...values: unknown[]) => RoomLogger.info('pages', ...values);
const PAGE_PATH = '/common-ui.html';

export class CommonUIHub {
  /** Room pages know the views by these three names. */
  multipleResidentInstance: CommonUIBV | null = null;
  readonly singleResidentInstance = new Map<CommonUIType, CommonUIBV>();
  singleTransientInstance: CommonUIBV[] = [];
  /** Promises, so that overlays which come before the first answer keep their order. */
  private cacheCommonUIConfig: Promise<OverlayVersions> | null = null;
  private cacheCommonUIPath: Promise<ShippedPage> | null = null;

  // Each opens one kind of overlay, in the area that the caller gives. `CommonUIApi.UIDefaultBounding` has the usual areas.
  dialog = this.createOpener('Dialog');
  toast = this.createOpener('Toast');
  energyShow = this.createOpener('EnergyShow');
  aiTipsShow = this.createOpener('AiTips');
  helpCenter = this.createOpener('HelpCenter');
  resultFeedback = this.createOpener('ResultFeedback');
  enhancedFeedback = this.createOpener('EnhancedFeedback');
  screenshotAnimation = this.createOpener('ScreenshotAnimation');
  cameraUpload = this.createOpener('CameraUpload');
  singlePraise = this.createOpener('SinglePraise');
  enhancedPraise = this.createOpener('EnhancedPraise');
  bigSkill = this.createOpener('BigSkill');
  knockblackboard = this.createOpener('Knockblackboard');

  constructor(
    private readonly host: RoomHost,
    private readonly classData: Pick<RoomCommonData, 'getEnterRoomConfig' | ClassIds>,
    private readonly commonUITypeOption: ResidencyTable = CommonUITypeOption,
    private readonly multipleTypes: readonly CommonUIType[] = multipleResidentType,
  ) {
    this.initalEvent();
  }

  /** Returns the view that shows the overlay; null for a kind that doesn't exist. */
  async instance(options: CommonUIOptions, type: CommonUIType): Promise<CommonUIBV | null> {
    if (!Object.hasOwn(CommonUIType, type)) {
      console.error(`请添加 ${type} 工厂`);
      return null;
    }
    options.url ||= await this.getUIUrl(type);
    options.prop = this.getCommonUIProp(type) || 'TransientSingle';
    RoomLogger.debug('pages', '[common-ui-hub] options:', type, options.name, options.url);
    options.params.componentName = options.name;
    return this.handlerInstance(options, type);
  }

  /** Needs options that `instance` has completed. */
  async handlerInstance(options: CommonUIOptions, type: CommonUIType): Promise<CommonUIBV | null> {
    if (options.prop === 'ResidentMultiple') return this.showInSharedView(options, type);
    if (options.prop === 'ResidentSingle') return this.showInLastingView(options, type);
    return this.showInNewView(options, type);
  }

  private createOpener(type: CommonUIType) {
    return (options: CommonUIOptions) => this.instance(options, type);
  }

  /** Makes the shared view before it is needed, where there is one. */
  async preload(options: CommonUIOptions): Promise<CommonUIBV | null | undefined> {
    return this.multipleTypes.includes('Preload') ? this.instance(options, 'Preload') : undefined;
  }

  /** Destroys the views that end with their overlay; the ones that stay are left alone. */
  destroyAllUI(): void {
    for (const view of this.singleTransientInstance) void view.destroy();
  }

  /** Forgets views that have been destroyed. */
  checkUISingleTransientInstance(): void {
    this.singleTransientInstance = this.singleTransientInstance.filter(({ isDestoryed }) => !isDestoryed);
  }

  /** Forgets overlays that have closed in the shared view. */
  checkUIMultipleResidentComponent(): void {
    const components = this.multipleResidentInstance?.component;
    for (const [name, { isDestoryed }] of components ?? []) if (isDestoryed) components!.delete(name);
  }

  /** Closes an energy board that has a view of its own, so that only one is open at a time. */
  handlerEnergyShow(): void {
    const board = this.singleTransientInstance.find(({ type }) => type === 'EnergyShow');
    if (!board) return;
    log(`[common-ui-hub] handlerEnergyShow id = ${board.id}、name = ${board.name}`);
    void board.destroy();
  }

  keyCodeReset(_kind?: string): void {
    this.multipleResidentInstance?.component.clear();
  }

  getCommonUIProp(type: string): CommonUIResidency | '' {
    if (Object.hasOwn(this.commonUITypeOption, type)) return this.commonUITypeOption[type]?.prop ?? '';
    console.error('getCommonUIProp has error');
    return 'TransientSingle';
  }

  /** The page that ships with the client, unless the online one is newer for this kind. */
  async getUIUrl(type: CommonUIType): Promise<string> {
    const shippedPath = await this.getEV2FEPath(type);
    log('[common-ui-hub] getUIUrl', shippedPath);
    if (shippedPath) {
      log('[common-ui-hub] use local path = ', shippedPath + PAGE_PATH);
      return shippedPath + PAGE_PATH;
    }
    if (RoomEnv.isClientLocal()) return `http://${location.host}${PAGE_PATH}`;
    const onlineUrl = this.classData.getEnterRoomConfig?.()?.pageConfig?.commonUi;
    if (onlineUrl) return onlineUrl;
    // An older page is better than none.
    const { path } = await this.getCommonUIPath();
    return path && path + PAGE_PATH;
  }

  async getEV2FEPath(type: CommonUIType): Promise<string> {
    if (this.multipleTypes.length > 0) return '';
    const { path, localPath } = await this.getCommonUIPath();
    if (!path || !localPath) return '';
    const shippedVersion = versionOf(await this.getCommonUIConfig(localPath), type);
    const onlineVersion = versionOf(CommonUIConfig, type);
    log(`[common-ui-hub] ${type} versionCode 端内:${shippedVersion} 在线:${onlineVersion}`);
    if (shippedVersion < onlineVersion) return '';
    log(`[common-ui-hub] ${type} 使用端内离线资源`);
    return path;
  }

  getCommonUIPath(): Promise<ShippedPage> {
    this.cacheCommonUIPath ??= this.findShippedPage();
    return this.cacheCommonUIPath;
  }

  getCommonUIConfig(localPath: string): Promise<OverlayVersions> {
    this.cacheCommonUIConfig ??= this.readVersions(`${localPath}/config.json`);
    return this.cacheCommonUIConfig;
  }

  private async findShippedPage(): Promise<ShippedPage> {
    try {
      const resources = (await this.host.invokeMethod.executeMethod('getLocalFEResource')) as LocalResource[];
      const resource = resources.find(({ sourceTypeName }) => sourceTypeName === COMMON_UI_MIX_ROOM);
      return { path: resource?.path ?? '', localPath: resource?.localPath ?? '' };
    } catch (error) {
      console.warn('[common-ui-hub] getCommonUIPath', error);
      return { path: '', localPath: '' };
    }
  }

  private async readVersions(path: string): Promise<OverlayVersions> {
    try {
      const { content } = (await this.host.invokeMethod.fileReader(path, {})) as { content?: string };
      return Object(content && JSON.parse(content));
    } catch (error) {
      console.warn('[common-ui-hub] getCommonUIConfig', error);
      return {};
    }
  }

  private async showInSharedView(options: CommonUIOptions, type: CommonUIType): Promise<CommonUIBV | null> {
    const view = this.multipleResidentInstance;
    if (view && type === 'Preload') return view;
    if (view && !(await view.getStatus({ name: view.name }))) {
      warnOfLostView('多业务', view);
      this.multipleResidentInstance = null;
      return this.instance(options, type);
    }
    const sharedView = view ?? this.createInstance(options, type);
    this.multipleResidentInstance = sharedView;
    this.checkUIMultipleResidentComponent();
    sharedView.component.set(options.name, { eventRules: options.eventRules ?? {}, isDestoryed: false });
    if (view) showAgain(view, options, type);
    return sharedView;
  }

  private async showInLastingView(options: CommonUIOptions, type: CommonUIType): Promise<CommonUIBV | null> {
    const view = this.singleResidentInstance.get(type);
    if (view && !(await view.getStatus({ name: view.name }))) {
      warnOfLostView('单业务', view);
      this.singleResidentInstance.delete(type);
      return this.instance(options, type);
    }
    if (view) {
      showAgain(view, options, type);
      return view;
    }
    const newView = this.createInstance(options, type);
    this.singleResidentInstance.set(type, newView);
    return newView;
  }

  private async showInNewView(options: CommonUIOptions, type: CommonUIType): Promise<CommonUIBV> {
    this.checkUISingleTransientInstance();
    if (type === 'EnergyShow') this.handlerEnergyShow();
    const view = new CommonUIBV(type, this.host, this.classData);
    this.singleTransientInstance.push(view);
    const whenCreated = view.create(options);
    // Waits until the view exists: `helpCenter` has to find it, or it would open a second one.
    if (type === 'HelpCenter') await whenCreated;
    return view;
  }

  createInstance(options: CommonUIOptions, type: CommonUIType): CommonUIBV {
    const view = new CommonUIBV(type, this.host, this.classData);
    void view.create(options);
    return view;
  }

  private initalEvent(): void {
    try {
      for (const eventName of Object.values(CommonUIEvent)) {
        this.host.invokeEmitOn.on(eventName, (notice, source) =>
          this.handlerEventInvoke(eventName, notice, source),
        );
      }
    } catch (error) {
      RoomLogger.error('pages', '[common-ui-hub] initalEvent', error);
    }
  }

  /**
   * An event of an overlay with a view of its own is matched by the view's id, one from a view that stays by the
   * overlay's type and name.
   */
  handlerEventInvoke(eventName: CommonUIEvent, notice: OverlayNotice, source: EventSource): void {
    const type = notice?.type || undefined;
    const residency = type ? this.getCommonUIProp(type) : 'TransientSingle';
    if (residency === 'ResidentMultiple') this.notifyComponent(eventName, notice, source);
    else if (residency === 'ResidentSingle') {
      const view = this.singleResidentInstance.get(type!);
      const shownName = view?.options?.name;
      // An overlay may still report its end when the next one has taken its place.
      if (view && (notice.componentName ?? shownName) === shownName)
        applyRule(view, view.options?.eventRules, eventName, notice, source);
    } else {
      for (const view of this.singleTransientInstance) {
        if (view.isDestoryed || view.id !== source.sourceID || !view.options) continue;
        applyRule(view, view.options.eventRules, eventName, notice, source);
      }
    }
  }

  private notifyComponent(eventName: CommonUIEvent, notice: OverlayNotice, source: EventSource): void {
    const view = this.multipleResidentInstance;
    const component = view?.component.get(notice.componentName ?? '');
    if (!view || !component || component.isDestoryed) return;
    // A dialog is closed by its own rule, by name.
    if (eventName === 'onCloseClick' && notice.type !== 'Dialog') component.isDestoryed = true;
    applyRule(view, component.eventRules, eventName, notice, source);
  }
}

/** Calls the opener's rule for the event. Without one, an overlay that closes ends its view. */
function applyRule(
  view: CommonUIBV,
  rules: CommonUIOptions['eventRules'],
  eventName: CommonUIEvent,
  notice: OverlayNotice,
  source: EventSource,
): void {
  const rule = rules?.[eventName];
  try {
    if (rule) rule(notice, source);
    else if (eventName === 'onCloseClick') void view.destroy();
  } catch (error) {
    console.error('[common-ui-hub]', error);
  }
}

function showAgain(view: CommonUIBV, options: CommonUIOptions, type: CommonUIType): void {
  const { id, name } = view;
  // The window may have changed its size since.
  view.bounding = options.bounding;
  // The rules of the view's first overlay hold for all later ones.
  view.options = { ...options, eventRules: view.options?.eventRules };
  void view.executeCode({ id, name, type, params: options.params, bounding: options.bounding });
  void view.setVisible();
}

function warnOfLostView(kind: string, { name }: CommonUIBV): void {
  RoomLogger.warn('pages', `[common-ui-hub] 常驻${kind} ${name} , 容器发生意外，不存在, 需要重新创建`);
}

function versionOf(table: OverlayVersions, type: CommonUIType): number {
  return table[type]?.versionCode ?? 0;
}
