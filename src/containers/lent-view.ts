import { inBackground } from '../base/log/background';
import { ContainerLog } from '../base/log/logger';
import { serve } from '../network/serve-channels';
import { messages } from '../shell';
import type { Page, Unsubscribe } from '../shell/types';
import { containerMessages, type HookReport } from '../vocabulary/contracts/second-generation';
import type { ContainerConfig, ContainerLoad, ContainerView } from './container-config';

/** What happens to a view that its window hands over late. Another load may have taken over whatever had its name. */
type Fate = 'keep' | 'remove' | 'leave';

export interface LentPageListener {
  reported(report: HookReport): void;
  gone(): void;
  /** Somebody has ended the view, as the help centre does. */
  takenAway(): void;
}

/** The view that a window lends one of its containers, and what its page reports. */
export class LentView {
  private view: ContainerView | undefined;
  /** Reports that came before the window has handed over the view they may be from. */
  private earlyReports: { pageId: number; report: HookReport }[] | undefined;
  private unwatch: Unsubscribe = () => {};

  constructor(
    private readonly config: ContainerConfig,
    private readonly listener: LentPageListener,
  ) {}

  get page(): Page | undefined {
    return this.view?.page;
  }

  /** `fate` is asked when the window hands over the view. */
  async borrow(options: ContainerLoad, fate: () => Fate): Promise<void> {
    this.earlyReports = [];
    const unlisten = serve(messages, containerMessages, {
      hookFinished: ({ page }, report) => this.hear(page, report),
    });
    const view = await this.config.hostWindow.load(options).catch(error => {
      unlisten();
      throw error;
    });
    const decided = fate();
    if (decided !== 'keep') {
      unlisten();
      if (decided === 'remove') view.remove();
      return;
    }
    this.view = view;
    const unwatch = [
      view.page.on('process-gone', () => this.listener.gone()),
      view.page.on('destroyed', () => this.listener.takenAway()),
    ];
    this.unwatch = () => {
      unlisten();
      for (const stop of unwatch) stop();
    };
    const reports = this.earlyReports ?? [];
    this.earlyReports = undefined;
    for (const { pageId, report } of reports) if (pageId === view.page.id) this.listener.reported(report);
  }

  /** Every report of every page may be handed in; only those of the own page count. */
  hear(sender: Pick<Page, 'id'>, report: HookReport | undefined): void {
    if (!report) ContainerLog.error(`hookFinished error the report of page ${sender.id} is empty`);
    else if (sender.id === this.page?.id) this.listener.reported(report);
    else this.earlyReports?.push({ pageId: sender.id, report });
  }

  /** `subject` names the script in the log. */
  run(script: string, subject: string): void {
    this.page
      ?.executeJavaScript(script)
      .catch(error => ContainerLog.error(`容器的bv实例不存在, ${subject}处理失败: ${error}`));
  }

  /** What its page does from now on is no longer heard. */
  forget(): void {
    this.unwatch();
    this.unwatch = () => {};
    this.view = undefined;
  }

  /** Takes the view off the screen, also one that the window has made and not yet handed over. */
  end(): void {
    const { containerName, hostWindow } = this.config;
    const { view } = this;
    this.forget();
    if (view) view.remove();
    else if (hostWindow.checkAlive(containerName)) {
      inBackground(`end of ${containerName}`, hostWindow.destroyBrowserView(containerName));
    }
  }
}
