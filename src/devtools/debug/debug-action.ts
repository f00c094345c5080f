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

const COLLECTION: Readonly<Record<CollectionCommand, () => unknown>> = {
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
    private readonly target: () => Window | null,
    openActionTest: () => void,
  ) {
    this.places = {
      log: () => desktop.showItemInFolder(APP_LOG_PATH),
      config: () => desktop.showItemInFolder(APP_EXE_PATH),
      runtime: () => open(RUNTIME_CONFIG_PATH),
      lorqPath: () => open(join(APP_USER_DATA_PATH, 'preload')),
      store: () => open(join(APP_DATA_PATH, runtimeConfig.appName, 'config.json')),
      actionDebug: openActionTest,
    };
  }

  /** Answers the page of the debug window, until the returned function is called. */
  serve(window: Window): Unsubscribe {
    const stops = [this.serveRequests(window), this.serveMessages(window)];
    return () => {
      for (const stop of stops) stop();
      this.cacheBV.clear();
    };
  }

  private serveMessages(window: Window): Unsubscribe {
    return servePage(window, debugMessages, {
      'debug:getCurrentBw': () => this.describeWindow(),
      'debug:getCurrentBv': () => this.describeViews(),
      'debug:toggleBwDevTool': () => toggleDevTools(this.target()?.page),
      'debug:toggleBvDevTool': ({ id }) => toggleDevTools(this.view(id)?.page),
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
        const { view, window: before } = this.cacheBV.get(id) ?? {};
        if (view && !view.isDestroyed && before === this.target()) before?.addView(view);
      },
      'debug:openPath': place => this.openPlace(place),
      'debug:closeSelf': () => window.close(),
      'debug:collect_perf': ({ type }) => void (Object.hasOwn(COLLECTION, type) && COLLECTION[type]()),
    });
  }

  private serveRequests(window: Window): Unsubscribe {
    const own =
      <Args extends unknown[], Answer>(answer: (...args: Args) => Answer) =>
      ({ page }: MessageEvent, ...args: Args): Answer => {
        if (page !== window.page) throw new Error('only the page of the debug window can ask this');
        return answer(...args);
      };
    return serve(messages, debugToolChannels, {
      'debugTool/getNowBV': own(() => this.describeViews()),
      'debugTool/getNowBW': own(() => this.describeWindow()),
      'debugTool/toggleNowWin': own(() => toggleDevTools(this.target()?.page)),
      'debugTool/toggleBV': own(id => toggleDevTools(this.view(id)?.page)),
      'debugTool/openPath': own(place => this.openPlace(place)),
      'debugTool/closeSelf': own(() => window.close()),
    });
  }

  private openPlace(place: DebugPlace): void {
    if (Object.hasOwn(this.places, place)) this.places[place]();
  }

  private describeViews(): Promise<TargetViewInfo[]> {
    return Promise.all((this.target()?.views ?? []).map(describeView));
  }

  private async describeWindow(): Promise<Partial<TargetWindowInfo>> {
    const page = this.target()?.page;
    if (!page) return {};
    const { id, title, url } = page;
    return { id, pid: await page.getOSProcessId(), title, url, envType: runtimeConfig.envType };
  }

  private view(id: number): View | undefined {
    return this.target()?.views.find(view => view.id === id);
  }

  private withView(id: number, act: (view: View, target: Window) => void): void {
    const [view, target] = [this.view(id), this.target()];
    if (view && target) act(view, target);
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
function open(path: string): void {
  const opened = desktop.openPath(path).then(error => {
    if (error) throw new Error(error);
  });
  inBackground(`opening ${path}`, opened);
}
