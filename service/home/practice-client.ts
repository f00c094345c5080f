/** The exercise book of the desktop client, as the home page uses it. */
import { JSBridage } from '../../sdk/page-bridge';
import { ActionRegister, type PageAction } from '../../src/bridge/page/action-register';
import { IOpenCocosResultType, ISourceListType, IViewModel } from '../../src/vocabulary/exercise-book';
import type { PracticePackages, PracticeQuestionPackages } from './practice-session';

const { apiV1: dacet } = JSBridage;
const GAME_ALIAS = 'COCOS';
/** A game that hasn't opened a question by then is closed. */
const OPENING_LIMIT_MS = 20_000;

const CLOSING_LIMIT_MS = 3000;

interface ViewInfo {
  id: number;
  alias: string;
}
type OpenAnswer = { data?: { result?: number } } | undefined;

const sleep = (ms: number) => new Promise<undefined>(resolve => setTimeout(resolve, ms));

async function callClient(method: string, request?: unknown): Promise<unknown> {
  const answer = await dacet?.invokeMethodV3(method, request);
  return answer?.errNo === 0 ? answer.data : undefined;
}

let isOutdated = false;
// The client opens only one version of the game until it is restarted, and ends the practice when another one comes.
dacet?.BeforeClassBvManager._event.on('main', 'EXIT_ALL_BIZ', () => {
  isOutdated = true;
});

export const exerciseBook = {
  isThere: dacet !== undefined,
  /** True when the game opens only after the client has been started again. */
  get isOutdated() {
    return isOutdated;
  },

  /** Fetches the packages of the game itself. */
  async fetchPrograms({ programs }: PracticePackages) {
    isOutdated = false;
    return (await callClient('exerciseBookProgramList', { data: programs })) === true;
  },

  fetchQuestion: async (question: PracticeQuestionPackages) =>
    (await callClient('exerciseBookSourceList', {
      data: { type: ISourceListType.EXAMPAPER, data: [question] },
    })) === true,

  /** Shows a question in the game; what is in `place` reaches the game with it. */
  async open(place: { tid: number; title: string; questionNumber: number; total: number }): Promise<boolean> {
    const whenOpened = callClient('exerciseBookOpenCocos', {
      data: { ...place, viewModule: IViewModel.QUESTION },
    });
    const answer = (await Promise.race([whenOpened, sleep(OPENING_LIMIT_MS)])) as OpenAnswer;
    if (answer?.data?.result === IOpenCocosResultType.SUCCESS) {
      // Otherwise the keyboard would still operate the page below the game.
      void dacet?.BeforeClassBvManager.setBVFocus(GAME_ALIAS);
      return true;
    }
    await this.closeGame();
    return false;
  },

  /** Asks the game to close, and closes it even if it doesn't answer. */
  async close(): Promise<void> {
    await Promise.race([callClient('closeAllExerciseBook'), sleep(CLOSING_LIMIT_MS)]);
    await this.closeGame();
  },

  async closeGame(): Promise<void> {
    const viewManager = dacet?.BeforeClassBvManager;
    const viewInfos = (await viewManager?._event.invokeTo('main', 'GET_ALL_BV_INFO')) as
      | ViewInfo[]
      | undefined;
    const game = viewInfos?.find(({ alias }) => alias === GAME_ALIAS);
    if (game) await viewManager?.closeBVByID(game.id);
  },

  /** Calls `listener` when the game's page has died. */
  onGameLost(listener: () => void) {
    dacet?.BeforeClassBvManager.afterTopBVClose((closedViews: unknown) => {
      const [view] = Array.isArray(closedViews) ? closedViews : [];
      if (view?.alias === GAME_ALIAS) listener();
    });
  },

  /** Registers the actions that the game can ask of this page, by their names. */
  serveGame(actions: Record<string, PageAction>) {
    for (const [name, action] of Object.entries(actions)) ActionRegister.registerAction(name, action);
    Object.assign(globalThis, { h5PluginAction: ActionRegister.callbackEmitter });
  },
};
