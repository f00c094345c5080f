/** Courseware containers over the home window, driven by commands: a practice game runs in one. */

import { join, sep } from 'node:path';
import { isCocos } from '../../base/class-data/source-types';
import { BeforeClassLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { runtimeConfig } from '../../config';
import {
  BEFORECLASS_CONTAINER_RETRY_MAX,
  CONTAINER_RETRY_MAX,
  type ContainerConfig,
  ContainerDispatcher,
  ContainerRegister,
} from '../../containers';
import { countDispatchLog } from '../../monitoring/reports/reports';
import type { Page, Rectangle } from '../../shell/types';
import { BrowserViewNameAlias, ContainerSignalType } from '../../vocabulary';
import type { HookReport } from '../../vocabulary/contracts/second-generation';
import type { BeforeClassBvManager } from '../views/before-class-view-manager';
import { HomeContainerWindow } from './home-container-window';

/** What a container is made from. */
export interface HomePackage {
  containerName: string;
  sourceType: number;
  /** Holds "index.html". */
  sourceRootPath: string;
  hdSourcePath: string;
  h5ResourcePath: string;
}

type Data = Record<string, unknown>;

const toWholeSecond = (time: number) => time - (time % 1000);

export class BeforeClassContainerManager {
  private readonly registry = new ContainerRegister();
  private readonly dispatcher = new ContainerDispatcher({
    retries: CONTAINER_RETRY_MAX,
    restartsCourse: true,
    createCounters: countDispatchLog,
  });
  private readonly hostWindow: HomeContainerWindow;

  constructor(private readonly views: BeforeClassBvManager) {
    this.hostWindow = new HomeContainerWindow(views);
  }

  bootstrap(): void {
    this.registry.reset();
    this.dispatcher._bootstrap(this.registry);
  }

  registerContainer(packages: readonly HomePackage[]): Promise<void> {
    return this.registry.registerContainerConfig(packages.map(item => this.configOf(item)));
  }

  hasRegisteredContainer(name: string): boolean {
    return this.registry.hasRegistered(name);
  }

  /** The containers with the ids of their views' pages. A container that has not started has none. */
  queryNowActiveContainer(): { id: number | undefined; name: string; isCocos: boolean }[] {
    return this.registry.containerList.map(({ viewInstanceID, containerName, sourceType }) => ({
      id: viewInstanceID,
      name: containerName,
      isCocos: isCocos(sourceType),
    }));
  }

  queryHostBounds(): Rectangle {
    return this.views.getHostBounds();
  }

  /** Removes a container, also one that is still starting: its page could not report its progress any more. */
  unregisterContainer(name: string): void {
    this.registry.queryContainerByName(name)?.abandon('容器已注销');
    this.registry.unRegisterContainer(name);
  }

  /** False also when the page of its view has died, or the view was closed. */
  isAlive(name: string): boolean {
    return this.hostWindow.checkAlive(name);
  }

  /** A start that fails is not tried again: the page that has asked can do so. */
  async containerBootstrap(name: string): Promise<boolean> {
    const config = this.registry.queryContainerRegisterConfig(name);
    if (!config) throw new Error(`container ${name} is not registered`);
    BeforeClassLog.info(`containerBootstrap name=${name}`);
    const statuses = await this.dispatcher._initPermanentContainer([config], BEFORECLASS_CONTAINER_RETRY_MAX);
    BeforeClassLog.info('containerBootstrap 容器初始化结果', statuses);
    return statuses.every(({ status }) => status);
  }

  containerUpdate(containerName: string, data: Data): Promise<boolean> {
    return this.containerCommandDispatch(ContainerSignalType.Update, { containerName, data });
  }

  containerReset(containerName: string, data: Data): Promise<boolean> {
    return this.containerCommandDispatch(ContainerSignalType.Reset, { containerName, data });
  }

  /** The data reaches the container as one signal. */
  containerNormal(containerName: string, data: Data): Promise<boolean> {
    return this.containerCommandDispatch(ContainerSignalType.Normal, { containerName, data });
  }

  /** Closes a container. Its view is gone afterwards, whether its page has agreed or not. */
  async containerClose(containerName: string): Promise<true> {
    await this.containerCommandDispatch(ContainerSignalType.Close, { containerName });
    return true;
  }

  containerCommandDispatch(
    command: ContainerSignalType,
    request: { containerName: string; data?: Data },
  ): Promise<boolean> {
    return this.dispatcher._handleCommandDispatch(command, request);
  }

  containerBackend(name: string): Promise<boolean> {
    return this.moveView('containerBackend', name, id => this.views.setBackendBV(id));
  }

  containerFront(name: string): Promise<boolean> {
    return this.moveView('containerFront', name, id => this.views.setFrontBV(id));
  }

  private async moveView(
    label: string,
    name: string,
    move: (id: number) => boolean | Promise<boolean>,
  ): Promise<boolean> {
    const id = this.registry.queryContainerByName(name)?.viewInstanceID;
    if (id === undefined) {
      BeforeClassLog.error(`${label} container not found`);
      return true;
    }
    BeforeClassLog.debug(`${label} id=${id}`);
    return move(id);
  }

  /** Places a container; without bounds it fills the window. */
  containerResize(containerName: string, bounds: Rectangle = this.views.getHostBounds()): boolean {
    try {
      this.hostWindow.bvResize(containerName, { ...bounds, x: 0, y: 0 });
      BeforeClassLog.debug(`Container resize true containerName=${containerName}`, bounds);
      return true;
    } catch (error) {
      BeforeClassLog.error('Container resize failed:', error);
      return false;
    }
  }

  _callHookFinished(sender: Page, report: HookReport): void {
    BeforeClassLog.info(`_callHookFinished ${sender.id}`, report);
    this.dispatcher._dispatchHookFinished(sender, report);
  }

  private configOf({ containerName, sourceType, ...paths }: HomePackage): ContainerConfig {
    const config: ContainerConfig = {
      containerName,
      sourceType,
      hostWindow: this.hostWindow,
      rootPath: paths.sourceRootPath,
      resourceSplit: 1,
      isAIClass: 0,
      zIndex: 1,
      location: { x: 0, y: 0, width: 1, height: 1 },
      urlSearch: { query: { isContainer: 1, cache: toWholeSecond(Date.now()) } },
      parentBVName: BrowserViewNameAlias.BEFORE,
      noSignalConfig: true,
    };
    return { ...config, containerStartParams: startParamsOf(paths) };
  }
}

/** What the package's page learns at its start. */
function startParamsOf({
  sourceRootPath,
  hdSourcePath,
  h5ResourcePath,
}: Omit<HomePackage, 'containerName' | 'sourceType'>): Data {
  const { appId, appVersionCode } = runtimeConfig;
  return {
    bundleUrl: hdSourcePath,
    resourceUrl: h5ResourcePath,
    internalProgramPath: join(sourceRootPath, sep),
    noCopyFile: 1,
    uid: appState.getState(STATE.USER.UID),
    isInApp: false,
    isInPC: true,
    resourceSplit: 1,
    appId,
    druvvc: appVersionCode,
    tuvovc: appVersionCode,
    vc: appVersionCode,
  };
}
