import { join, sep } from 'node:path';
import { isCocos } from '../../base/class-data/source-types';
import { BeforeClassLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { digestOf } from '../../courseware/package-places';
import { BEFORE_CLASS_COCOS_ALIAS, ICocosRegisterStatus, type PlacedPackage } from '../../vocabulary';
import type { SharedFolders } from './exercise-sources';
import type { BeforeClassContainerManager, HomePackage } from './home-containers';

type Containers = Pick<
  BeforeClassContainerManager,
  | 'registerContainer'
  | 'unregisterContainer'
  | 'isAlive'
  | 'containerBootstrap'
  | 'containerUpdate'
  | 'containerReset'
  | 'containerClose'
  | 'containerBackend'
  | 'containerResize'
>;

export interface OpenRequest extends Record<string, unknown> {
  /** The game starts out of sight, parked beside the window. */
  forceHide?: boolean;
}

const CONTAINER_NAME = BEFORE_CLASS_COCOS_ALIAS;

/** Drives the one container in which the game engine shows the questions of the exercise book. */
export class ExerciseBusinessCocosDispatch {
  readonly config: SharedFolders & { containerName: string };
  /** Digest of the engine that was registered first. No other engine is accepted as long as the client runs. */
  private frameworkMD5 = '';
  private hasRegistered = false;
  private hasStarted = false;
  private starting: Promise<boolean> | undefined;
  /** A page has parked the game, and hasn't opened a question since. */
  private isParkRequested = false;
  /** Settles when the last game has closed. The next one waits for that. */
  private closing: Promise<unknown> = Promise.resolve();

  constructor(
    bookPath: string,
    private readonly containers: Containers,
  ) {
    this.config = {
      hdSourcePath: join(bookPath, 'HD') + sep,
      h5ResourcePath: join(bookPath, 'H5SOURCE'),
      containerName: CONTAINER_NAME,
    };
  }

  async _registerToManager(items: readonly PlacedPackage[]): Promise<ICocosRegisterStatus> {
    await this.closing;
    try {
      const gameEngines = items.filter(({ extData }) => isCocos(extData.sourceType));
      const latestEngine = gameEngines.at(-1);
      if (!latestEngine) return ICocosRegisterStatus.INVALID_CONFIG;
      const digest = digestOf(latestEngine.extData);
      const isSameEngine = digest === this.frameworkMD5;
      BeforeClassLog.info(
        `framework is the registered one: ${isSameEngine}, registered: ${this.frameworkMD5}`,
      );
      if (isSameEngine && this.hasRegistered) return ICocosRegisterStatus.ALREADY_REGISTERED;
      if (this.frameworkMD5 && !isSameEngine) return ICocosRegisterStatus.INVALID_CONFIG;
      this.frameworkMD5 = digest;
      await this.containers.registerContainer(gameEngines.map(engine => this.packageOf(engine)));
      this.hasRegistered = true;
      return ICocosRegisterStatus.SUCCESS;
    } catch (error) {
      BeforeClassLog.error(`_registerToManager error=${messageOf(error)}`);
      return ICocosRegisterStatus.REGISTER_FAILED;
    }
  }

  private packageOf({ extData, sourceRootPath }: PlacedPackage): HomePackage {
    const { sourceType } = extData;
    return { ...this.config, sourceType, sourceRootPath };
  }

  /** Each question reaches the game as an update; the first one starts it. */
  async openCocos(request: OpenRequest): Promise<boolean> {
    this.isParkRequested = false;
    await this.closing;
    try {
      if (!this.isRunning && !(await this.start(request.forceHide))) {
        BeforeClassLog.error('openCocos _tryCocosBootstrap=false stop openCocos!!');
        return false;
      }
      if (!this.isParkRequested) return await this.updateCocos(request);
      // A question would bring the game up over the home page.
      await this.containers.containerBackend(CONTAINER_NAME);
      return true;
    } catch (error) {
      BeforeClassLog.error(`openCocos error=${messageOf(error)}`);
      return false;
    }
  }

  /** A game whose page has died, or was closed by others, has to be started again. */
  private get isRunning(): boolean {
    return this.hasStarted && this.containers.isAlive(CONTAINER_NAME);
  }

  /** Questions that are opened while the game starts wait for that start, and are then shown in their order. */
  private async start(forceHide: boolean | undefined): Promise<boolean> {
    this.starting ??= this.bootstrapCocos(forceHide);
    const { starting } = this;
    try {
      return await starting;
    } finally {
      if (this.starting === starting) this.starting = undefined;
    }
  }

  async bootstrapCocos(forceHide = false): Promise<boolean> {
    this.hasStarted = false;
    this.hasStarted = await this.containers.containerBootstrap(CONTAINER_NAME);
    if (this.hasStarted && forceHide) await this.containers.containerBackend(CONTAINER_NAME);
    return this.hasStarted;
  }

  /** The game gets its size with its first question. */
  async updateCocos(request: OpenRequest): Promise<boolean> {
    const isUpdated = await this.containers.containerUpdate(CONTAINER_NAME, request);
    this.containers.containerResize(CONTAINER_NAME);
    return isUpdated;
  }

  async resetCocos(withHidden: boolean): Promise<boolean> {
    // Also for a question that was opened before, and hasn't reached the game yet.
    if (withHidden) this.isParkRequested = true;
    if (!this.isRunning) {
      BeforeClassLog.info('resetCocos cocos not bootstrap, resetCocos stop!');
      return true;
    }
    BeforeClassLog.info(`COCOS reset withHidden=${withHidden}`);
    const whenReset = this.containers.containerReset(CONTAINER_NAME, {});
    // The reset waits for a question that is still loading. The student doesn't.
    if (withHidden) await this.containers.containerBackend(CONTAINER_NAME);
    return whenReset;
  }

  closeCocos(): Promise<true> {
    const closing = this.close();
    this.closing = closing;
    return closing;
  }

  private async close(): Promise<true> {
    try {
      if (this.isRunning) await this.containers.containerClose(CONTAINER_NAME);
      else BeforeClassLog.info('closeCocos： cocos not bootstrap, closeCocos stop!');
    } catch (error) {
      BeforeClassLog.error(`_tryCocosClose error=${messageOf(error)}`);
    }
    this.reset();
    return true;
  }

  /** Removes the game, so that the engine can be registered again. */
  reset(): void {
    BeforeClassLog.info('COCOS reset!');
    this.containers.unregisterContainer(CONTAINER_NAME);
    this.hasRegistered = false;
    this.hasStarted = false;
  }
}
