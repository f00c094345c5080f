import { join } from 'node:path';
import { inBackground } from '../../base/log/background';
import {
  APP_DATA_PATH,
  APP_EXE_PATH,
  APP_LOG_PATH,
  APP_USER_DATA_PATH,
  RUNTIME_CONFIG_PATH,
  runtimeConfig,
} from '../../config';
import { serve } from '../../network/serve-channels';
import { desktop, messages } from '../../shell';
import type { MessageEvent, Page, Unsubscribe, View, Window } from '../../shell/types';
import {
  type CollectionCommand,
  type DebugPlace,
  debugMessages,
  debugToolChannels,
  type TargetViewInfo,
  type TargetWindowInfo,
} from '../../vocabulary/contracts/devtools';
import { BrowserViewManager } from '../../windows/room/browser-view-manager';
import { recordTrace } from '../performance/content-tracing';
import { PerfAnalysisManager } from '../performance/perf-log';
import { servePage } from '../serve-page';

const COLLECTION_ACTIONS: Readonly<Record<CollectionCommand, () => unknown>> = {
  start: () => PerfAnalysisManager.getInstance().start(),
  stop: () => PerfAnalysisManager.getInstance().stop(),
  export: () => PerfAnalysisManager.getInstance().openLog(),
  startContentTracing: () => inBackground('content tracing', recordTrace()),
};

/** What the debug window's page can do to the window that it is about. */
export class DebugAction {
  /** Views that were taken out, by the id of their page: they live on and can be put back where they were. */
  private readonly cacheBV = new Map<number, { view: View; window: Window }>();
  private readonly places: Readonly<Record<DebugPlace, () => unknown>>;

  constructor(
    private readonly getTarget: () => Window | null,
    openActionTest: () => void,
  ) {
    this.places = {
      log: () => desktop.showItemInFolder(APP_LOG_PATH),
      config: () => desktop.showItemInFolder(APP_EXE_PATH),
      runtime: () => openFile(RUNTIME_CONFIG_PATH),
      lorqPath: () => openFile(join(APP_USER_DATA_PATH, 'preload')),
      store: () => openFile(join(APP_DATA_PATH, runtimeConfig.appName, 'config.json')),
      actionDebug: openActionTest,
    };
  }

  /** Answers the page of the debug window, until the returned function is called. */
  serve(window: Window): Unsubscribe {
    const unsubscribers = [this.serveRequests(window), this.serveMessages(window)];
    return () => {
      for (const unsubscribe of unsubscribers) unsubscribe();
      this.cacheBV.clear();
    };
  }

  private serveMessages(window: Window): Unsubscribe {
    return servePage(window, debugMessages, {
      'debug:getCurrentBw': () => this.describeWindow(),
      'debug:getCurrentBv': () => this.describeViews(),
      'debug:toggleBwDevTool': () => toggleDevTools(this.getTarget()?.page),
      'debug:toggleBvDevTool': ({ id }) => toggleDevTools(this.findView(id)?.page),
      'debug:setTop': ({ id }) => this.withView(id, (view, target) => target.raiseView(view)),
      // Testers type the bounds by hand. Numbers that they leave out stay as they are.
      'debug:setBounds': ({ id, bounds }) =>
        this.withView(id, view => view.setBounds({ ...view.getBounds(), ...bounds })),
      'debug:removeBv': ({ id }) =>
        this.withView(id, (view, target) => {
          this.cacheBV.set(id, { view, window: target });
          target.removeView(view);
        }),
      'debug:addBv': ({ id }) => {
        const { view, window: previousWindow } = this.cacheBV.get(id) ?? {};
        if (view && !view.isDestroyed && previousWindow === this.getTarget()) previousWindow?.addView(view);
      },
      'debug:openPath': place => this.openPlace(place),
      'debug:closeSelf': () => window.close(),
      'debug:collect_perf': ({ type }) =>
        void (Object.hasOwn(COLLECTION_ACTIONS, type) && COLLECTION_ACTIONS[type]()),
    });
  }

  private serveRequests(window: Window): Unsubscribe {
    const fromDebugPage =
      <Args extends unknown[], Answer>(answer: (...args: Args) => Answer) =>
      ({ page }: MessageEvent, ...args: Args): Answer => {
        if (page !== window.page) throw new Error('only the page of the debug window can ask this');
        return answer(...args);
      };
    return serve(messages, debugToolChannels, {
      'debugTool/getNowBV': fromDebugPage(() => this.describeViews()),
      'debugTool/getNowBW': fromDebugPage(() => this.describeWindow()),
      'debugTool/toggleNowWin': fromDebugPage(() => toggleDevTools(this.getTarget()?.page)),
      'debugTool/toggleBV': fromDebugPage(id => toggleDevTools(this.findView(id)?.page)),
      'debugTool/openPath': fromDebugPage(place => this.openPlace(place)),
      'debugTool/closeSelf': fromDebugPage(() => window.close()),
    });
  }

  private openPlace(place: DebugPlace): void {
    if (Object.hasOwn(this.places, place)) this.places[place]();
  }

  private describeViews(): Promise<TargetViewInfo[]> {
    return Promise.all((this.getTarget()?.views ?? []).map(describeView));
  }

  private async describeWindow(): Promise<Partial<TargetWindowInfo>> {
    const page = this.getTarget()?.page;
    if (!page) return {};
    const { id, title, url } = page;
    return { id, pid: await page.getOSProcessId(), title, url, envType: runtimeConfig.envType };
  }

  private findView(id: number): View | undefined {
    return this.getTarget()?.views.find(view => view.id === id);
  }

  private withView(id: number, operation: (view: View, target: Window) => void): void {
    const [view, target] = [this.findView(id), this.getTarget()];
    if (view && target) operation(view, target);
  }
}

async function describeView({ id, page }: View): Promise<TargetViewInfo> {
  const alias = BrowserViewManager.getBrowserViewAliasById(id);
  return { id, pid: await page.getOSProcessId(), url: page.url, name: page.title, alias };
}

function toggleDevTools(page?: Page): void {
  if (page?.isDevToolsOpen()) page.closeDevTools();
  else page?.openDevTools();
}

/** Doesn't wait for the end, which may come only when the application that opens the file is closed. */
function openFile(path: string): void {
  const opening = desktop.openPath(path).then(error => {
    if (error) throw new Error(error);
  });
  inBackground(`opening ${path}`, opening);
}
