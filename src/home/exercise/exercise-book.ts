/** Practice before class: fetches the packages of its questions, and shows one after the other in a game. */
import { inBackground } from '../../base/log/background';
import { BeforeClassLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { digestOf } from '../../courseware/package-places';
import { findNowCocosContainers, findNowContainersWithoutCocos } from '../../courseware/source-rules';
import type { Page } from '../../shell/types';
import {
  H5_PLUGIN_ACTION,
  ICocosRegisterStatus,
  IOpenCocosResultType,
  ISourceListType,
  ITASKS,
  IViewModel,
  type ListedPackage,
  type PlacedPackage,
} from '../../vocabulary';
import type { MainEventsCenter } from '../views/events-center';
import { DispatchQueueManager } from './dispatch-queue';
import type { BeforeClassSourceManager } from './exercise-sources';
import type { ExerciseBusinessCocosDispatch, OpenRequest } from './game-driver';

type Tid = number | string;

/** A question's own package, and the bundle that its game loads. */
interface QuestionSources {
  source?: ListedPackage;
  bundle?: ListedPackage;
}
interface SourceListRequest {
  data: { type: ISourceListType; data: (QuestionSources & { tid: Tid })[] };
}
interface ChangeTidRequest {
  type: ISourceListType | `${ISourceListType}`;
  tid: Tid;
  data?: QuestionSources;
}
interface OpenQuestionRequest extends OpenRequest {
  data: { tid: Tid; viewModule: IViewModel | `${IViewModel}` };
}

export interface ExerciseBookDependencies {
  sources: Pick<BeforeClassSourceManager, '_formatSourceData' | 'commonDownload'>;
  game: Pick<
    ExerciseBusinessCocosDispatch,
    'config' | '_registerToManager' | 'openCocos' | 'resetCocos' | 'closeCocos'
  >;
  events: Pick<MainEventsCenter, 'on' | 'emitTo'>;
}

/** The book's folder among those of the lessons. */
export const BOOK_FOLDER = 'exercise';
const RESET_ACTION = 'exerciseBookCocosReset';
const QUEUE_OPTIONS = { concurrency: 1, timeout: 20_000 };

const packagesOf = ({ source, bundle }: QuestionSources = {}) =>
  [source, bundle].filter((item): item is ListedPackage => Boolean(item));
const packageKey = (item: ListedPackage) => `${item.sourceType}_${digestOf(item)}`;

export class ExerciseBusiness {
  /** By package key: whether the last list that contained the package has been downloaded completely. */
  private readonly readiness = new Map<string, boolean>();
  /** The latest package of each source type. */
  private readonly latestPackages = new Map<number, PlacedPackage>();
  private readonly questionPackages = new Map<number, ListedPackage[]>();
  private readonly queue = new DispatchQueueManager(QUEUE_OPTIONS);
  private currentReset: Promise<boolean> | undefined;
  /** The question that was opened last. */
  private latestRequest: OpenQuestionRequest | undefined;
  /** Counts how often a page has started over. Downloads from before that may still fail, which has to be ignored. */
  private restartCount = 0;

  constructor(private readonly dependencies: ExerciseBookDependencies) {}

  bootstrap(): void {
    this.dependencies.events.on(
      H5_PLUGIN_ACTION.SEND,
      ({ action, params }: { action: string; params: unknown }) => {
        if (action !== RESET_ACTION) return;
        BeforeClassLog.info(`_initH5PluginAction action: ${action} params: ${JSON.stringify(params)}`);
        inBackground(RESET_ACTION, this.exerciseBookCocosReset());
      },
    );
  }

  // --- packages

  /** Downloads the packages that all questions need, above all the game engine. */
  exerciseBookProgramList = async (_sender?: Page, request?: unknown): Promise<boolean> => {
    const { data } = request as { data: ListedPackage[] };
    this.startOver();
    return this.runQueued(ITASKS.PROGRAM_LIST, async () => {
      const isReady = await this.download(data);
      await this.registerGame();
      if (!isReady) BeforeClassLog.error('_exerciseBookProgramList downloadError!');
      return isReady;
    });
  };

  exerciseBookSourceList = async (_sender?: Page, request?: unknown): Promise<boolean> => {
    const { type, data } = (request as SourceListRequest).data;
    return this.runQueued(ITASKS.SOURCE_LIST, async () => {
      if (type !== ISourceListType.EXAMPAPER) return true;
      for (const question of data) {
        if (!this.isTidResourceDownloaded(question.tid))
          this.rememberPackages(question.tid, packagesOf(question));
      }
      const isReady = await this.download(data.flatMap(packagesOf));
      const tids = data.map(({ tid }) => tid).join(',');
      BeforeClassLog.info(`_exerciseBookSourceList tid=${tids}${isReady ? '' : ' downloadError!'}`);
      return isReady;
    });
  };

  exerciseBookChangeTid = async (_sender?: Page, request?: unknown): Promise<boolean> =>
    this.runQueued(ITASKS.CHANGE_TID, () => this.changeTid(request as ChangeTidRequest));

  private async changeTid({ type, tid, data }: ChangeTidRequest): Promise<boolean> {
    const kind = Number(type);
    if (kind !== ISourceListType.SINGLE && kind !== ISourceListType.EXAMPAPER) {
      BeforeClassLog.warn(`Unknown change tid type: ${type}`);
      return false;
    }
    if (this.isTidResourceDownloaded(tid)) return true;
    if (kind === ISourceListType.SINGLE) this.rememberPackages(tid, packagesOf(data));
    const items = this.getTidResourceData(tid);
    if (kind === ISourceListType.EXAMPAPER && !items?.length) {
      BeforeClassLog.error(`_exerciseBookChangeTid, tid=${tid} no resource cache or empty cache!!!`);
      return false;
    }
    const isReady = await this.download(items);
    if (!isReady) BeforeClassLog.error(`_exerciseBookChangeTid tid=${tid} type=${type} downloadError!`);
    return isReady;
  }

  exerciseBookRemoveTid = async (_sender?: Page, request?: unknown): Promise<true> => {
    this.questionPackages.delete(Number((request as { tid: Tid }).tid));
    return true;
  };

  /** Queues a download. An unexpected error, such as a fault of the disk, is a failed download for the page. */
  private async runQueued(type: ITASKS, execute: () => Promise<boolean>): Promise<boolean> {
    const { restartCount } = this;
    let isReady = false;
    const task = async () => {
      try {
        isReady = await execute();
      } catch (error) {
        BeforeClassLog.error(`_${type} error: ${messageOf(error)}`);
      }
      return isReady || restartCount !== this.restartCount;
    };
    await this.queue.addTask({ type, execute: task });
    return isReady;
  }

  private startOver(): void {
    this.restartCount++;
    this.queue.clear();
  }

  private async download(items: readonly ListedPackage[] | undefined): Promise<boolean> {
    const { sources, game } = this.dependencies;
    const placedPackages = sources._formatSourceData(items, BOOK_FOLDER, game.config);
    for (const item of placedPackages) this.latestPackages.set(item.extData.sourceType, item);
    const keys = placedPackages.map(({ extData }) => packageKey(extData));
    if (keys.every(key => this.readiness.get(key))) {
      BeforeClassLog.info('_lectureDownload check all source Ready keys=', keys);
      return true;
    }
    const { restartCount } = this;
    const isReady = await sources.commonDownload(placedPackages);
    if (isReady || restartCount === this.restartCount)
      for (const key of keys) this.readiness.set(key, isReady);
    return isReady;
  }

  private rememberPackages(tid: Tid, items: ListedPackage[]): void {
    this.questionPackages.set(Number(tid), items);
  }

  getTidResourceData(tid: Tid): ListedPackage[] | undefined {
    return this.questionPackages.get(Number(tid));
  }

  isTidResourceDownloaded(tid: Tid): boolean {
    const items = this.getTidResourceData(tid) ?? [];
    const isReady = items.length > 0 && items.every(item => this.readiness.get(packageKey(item)));
    BeforeClassLog.info(`[ExerciseBusiness] isTidResourceDownloaded: ${tid} ${isReady}`);
    return isReady;
  }

  /** Registers the game. If that fails, the exercise book is closed and the pages are told. */
  private async registerGame(): Promise<void> {
    const types = [...this.latestPackages.keys()];
    const otherTypes = findNowContainersWithoutCocos(types);
    if (otherTypes.length > 0)
      BeforeClassLog.info(`_registerNowContainer find CODES ${otherTypes.join('_')}`);
    const gameEngines = findNowCocosContainers(types).map(type => this.latestPackages.get(Number(type))!);
    const status = await this.dependencies.game._registerToManager(gameEngines);
    if (status === ICocosRegisterStatus.SUCCESS || status === ICocosRegisterStatus.ALREADY_REGISTERED) return;
    BeforeClassLog.error(`_registerNowContainer cocos error:${status}`);
    const closeBook = async () => {
      await this.closeAllExerciseBook();
      this.dependencies.events.emitTo('*', 'EXIT_ALL_BIZ');
    };
    inBackground('end of the exercise book', closeBook());
  }

  // --- the game

  /** Opens a question. When its packages are not there, the answer tells the page to request them again. */
  exerciseBookOpenCocos = async (
    _sender?: Page,
    request?: unknown,
  ): Promise<{ data: { result: IOpenCocosResultType } }> => ({
    data: { result: await this.open(request as OpenQuestionRequest) },
  });

  private async open(request: OpenQuestionRequest): Promise<IOpenCocosResultType> {
    while (this.currentReset) await this.currentReset;
    const { tid, viewModule } = request.data;
    const failedTasks = this.queue.getFailedBusinessTasks();
    const isReady = this.isTidResourceDownloaded(tid);
    if (failedTasks.length > 0 || !isReady) {
      BeforeClassLog.error(
        `_exerciseBookOpenCocos hasErrorTask=${failedTasks.join(',')} tidSourceReady=${isReady}`,
      );
      this.requireNewChecks();
      return IOpenCocosResultType.SOURCEERROR;
    }
    if (!Object.values<number>(IViewModel).includes(Number(viewModule))) {
      BeforeClassLog.error(`_exerciseBookOpenCocos viewModule error tid=${tid}`);
      return IOpenCocosResultType.FAIL;
    }
    const { restartCount } = this;
    this.latestRequest = request;
    if (await this.dependencies.game.openCocos(request)) return IOpenCocosResultType.SUCCESS;
    // A practice that has begun meanwhile needs its downloads. A question that the student has left says nothing of them.
    const hasLeft = this.currentReset || this.latestRequest !== request;
    if (restartCount === this.restartCount && !hasLeft) this.requireNewChecks();
    return IOpenCocosResultType.FAIL;
  }

  /** Makes the next requests check the packages again. */
  requireNewChecks(): void {
    this.readiness.clear();
    this.startOver();
  }

  /** Resets the game, one call after the other. With `withHidden` the game is then parked beside the window. */
  exerciseBookCocosReset = async (_sender?: Page, withHidden: unknown = false): Promise<boolean> => {
    while (this.currentReset) {
      BeforeClassLog.info('exerciseBookCocosReset: 等待上一个resetCocos完成');
      await this.currentReset;
    }
    this.currentReset = this.reset(Boolean(withHidden));
    return this.currentReset;
  };

  isResetCocosRunning(): boolean {
    return this.currentReset !== undefined;
  }

  private async reset(withHidden: boolean): Promise<boolean> {
    try {
      const result = await this.dependencies.game.resetCocos(withHidden);
      BeforeClassLog.info(`exerciseBookCocosReset completed, result=${result}`);
      return result;
    } catch (error) {
      BeforeClassLog.error(`exerciseBookCocosReset failed: ${messageOf(error)}`);
      return false;
    } finally {
      this.currentReset = undefined;
    }
  }

  /**
   * Closes the game after the downloads that run or wait. The beginning of another practice ends this wait, because a
   * later close would hit the new game.
   */
  exerciseBookCloseCocos = async (): Promise<{ data: true }> => {
    const startedAt = Date.now();
    if (this.queue.getQueueLength() > 0)
      await this.queue.addTask({ type: ITASKS.CLOSE_COCOS, execute: async () => true });
    BeforeClassLog.info(`exerciseBookCloseCocos 等待执行耗时=${Date.now() - startedAt}ms`);
    await this.dependencies.game.closeCocos();
    return { data: true };
  };

  /** Closes the book. Packages on their way arrive all the same, for the next time. */
  closeAllExerciseBook = async (): Promise<true> => {
    this.questionPackages.clear();
    this.startOver();
    await this.dependencies.game.closeCocos();
    return true;
  };
}
