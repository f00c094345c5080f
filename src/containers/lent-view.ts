import { access } from 'node:fs/promises';
import { join } from 'node:path';
import { inBackground } from '../base/log/background';
import { ContainerLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { type Pending, pending } from '../base/tools/pending';
import { serve } from '../network/serve-channels';
import { messages, network } from '../shell';
import { within } from '../shell/tools/time-limit';
import type { Page, Unsubscribe } from '../shell/types';
import { Hooks } from '../vocabulary';
import { containerMessages, type HookReport } from '../vocabulary/contracts/second-generation';
import {
  CONTAINER_TIMEOUT_TIME,
  type ContainerConfig,
  type ContainerLoad,
  type ContainerView,
} from './container-config';

/** Milliseconds. A page that hasn't even heard by then that it is to end gets no time to say good-bye. */
const HEARING_LIMIT = 2000;

const DEAF = '容器页面没有响应';

/** Where a window puts the view; what is left out stands in the container's configuration. */
export type Placement = Partial<Omit<ContainerLoad, 'name' | 'sourceType' | 'url'>>;

/** Why a hook has failed. */
export class ContainerTaskError extends Error {
  override readonly name: string;
  readonly sourceType: number;
  constructor(
    { containerName, sourceType }: ContainerConfig,
    readonly task: Hooks,
    message: string,
    readonly timeout = false,
  ) {
    super(message);
    this.name = containerName;
    this.sourceType = sourceType;
  }
}

/** The question ended, or was told something else, while somebody waited for its page. */
export class QuestionOver extends Error {}

export interface LentPageListener {
  /** Its process has ended, or it doesn't hear what it is asked. */
  lost(why: string): void;
  /** It hangs, although nobody has asked it anything. */
  hangs(why: string): void;
  /** Somebody else has ended the view, as the help centre does. */
  takenAway(): void;
  /** The page has loaded anew by itself. Settles when it is again what it was. */
  reloaded(): Promise<string>;
}

/** A view that a window lends for one load of a page. The page is driven by hooks, each of which it acknowledges. */
export class LentView {
  private view: ContainerView | undefined;
  private hasEnded = false;
  /** Settles with the hook that the page says it has finished. */
  private asked: (Pending<string> & { hook: Hooks }) | undefined;
  /** Reports that came before the window has handed over the view they may be from. */
  private readonly earlyReports: { sender: Pick<Page, 'id'>; report: HookReport }[] = [];
  private readonly unwatch: Unsubscribe[] = [];

  constructor(
    private readonly config: ContainerConfig,
    private readonly listener: LentPageListener,
  ) {}

  get page(): Page | undefined {
    return this.view?.page;
  }

  /** Nobody sends this hook: the page reports it when it is ready. */
  load(placement: Placement): Promise<string> {
    const fail = (error: unknown) => {
      ContainerLog.error(`Hooks.LOAD error ${messageOf(error)} `);
      throw error;
    };
    return this.ask(Hooks.LOAD, () => this.borrow(placement).catch(fail));
  }

  private async borrow(placement: Placement): Promise<void> {
    const { containerName: name, sourceType, rootPath, resourcePath, hostWindow } = this.config;
    const url = join(rootPath, 'index.html');
    ContainerLog.debug('Hooks.LOAD  conf =', JSON.stringify({ ...this.config, hostWindow: undefined }));
    const isAlive = hostWindow.checkAlive(name);
    ContainerLog.info(`Hooks.LOAD name=${name} isAlive=${isAlive} url=${url}`);
    if (isAlive) await hostWindow.destroyBrowserView(name);
    await access(url).catch(() => {
      throw new Error(`name=${name} entry is not exist ${url}`);
    });
    if (this.hasEnded) return;
    network.allowFiles(rootPath);
    if (resourcePath) network.allowFiles(resourcePath);
    const hookFinished = ({ page }: { page: Page }, report: HookReport) => this.hear(page, report);
    this.unwatch.push(serve(messages, containerMessages, { hookFinished }));
    this.view = await hostWindow.load({ ...this.place(placement), name, sourceType, url });
    // A view that comes when nobody wants it any more goes back.
    if (this.hasEnded) return this.giveBack();
    this.unwatch.push(
      this.view.page.on('process-gone', () => this.listener.lost('容器页面进程丢失')),
      this.view.page.on('destroyed', () => this.listener.takenAway()),
      this.view.page.on('unresponsive', () => inBackground(`hearing of ${name}`, this.checkHearing())),
    );
    for (const { sender, report } of this.earlyReports.splice(0)) this.hear(sender, report);
  }

  private place(given: Placement) {
    const { location, zIndex, urlSearch, parentBVName } = this.config;
    return {
      x: given.x ?? (location.x || 0),
      y: given.y ?? (location.y || 0),
      width: given.width ?? (location.width || 1280),
      height: given.height ?? (location.height || 720),
      zIndex: given.zIndex ?? zIndex,
      urlSearch: given.urlSearch ?? urlSearch,
      parentBVName: given.parentBVName ?? parentBVName,
    };
  }

  trigger(hook: Hooks, params?: unknown): Promise<string> {
    const { sourceType } = this.config;
    const text = params ? JSON.stringify(params) : '';
    ContainerLog.info(
      `sourceType=${sourceType} __CONTAINER_SDK__.triggerHook('${hook}',${text || undefined})`,
    );
    const script = `if (typeof __CONTAINER_SDK__ === 'undefined') console.warn('__CONTAINER_SDK__不存在, 生命周期${hook}处理失败');
else void __CONTAINER_SDK__.triggerHook('${hook}'${text && `, ${text}`});`;
    return this.ask(hook, () => this.run(script, '生命周期'));
  }

  private async ask(hook: Hooks, work: () => Promise<void>): Promise<string> {
    const asked = { hook, ...pending<string>() };
    this.asked = asked;
    const limit = hook === Hooks.DESTROY ? HEARING_LIMIT : CONTAINER_TIMEOUT_TIME;
    const heard = work().then(() => '');
    try {
      const isDeaf = (await Promise.race([within(heard, limit), asked.promise])) === null;
      const finished = isDeaf ? null : await within(asked.promise, CONTAINER_TIMEOUT_TIME);
      if (finished !== null) return finished;
      if (isDeaf || hook === Hooks.LOAD) this.page?.giveUp();
      if (isDeaf) this.listener.lost(DEAF);
      const message = `容器任务超时 name=${this.config.containerName} task=${hook}`;
      throw new ContainerTaskError(this.config, hook, message, true);
    } catch (error) {
      const isKnown = error instanceof ContainerTaskError || error instanceof QuestionOver;
      throw isKnown ? error : new ContainerTaskError(this.config, hook, messageOf(error));
    } finally {
      if (this.asked === asked) this.asked = undefined;
    }
  }

  /** Asks a page that runs no scripts just now. It may only be busy, so it has as long for this as for a hook. */
  private async checkHearing(): Promise<void> {
    const heard = this.run('0', '心跳').then(() => true);
    const isDeaf = !(await within(heard, CONTAINER_TIMEOUT_TIME));
    if (isDeaf && !this.hasEnded) this.listener.hangs(DEAF);
  }

  /** Settles when the page has run it; `subject` names the script in the log. */
  async run(script: string, subject: string): Promise<void> {
    try {
      await this.page?.executeJavaScript(script);
    } catch (error) {
      ContainerLog.error(`容器的bv实例不存在, ${subject}处理失败: ${error}`);
    }
  }

  /** Every report of every page may be handed in; only those of the own page count. */
  hear(sender: Pick<Page, 'id'>, report: HookReport | undefined): void {
    if (!report) ContainerLog.error(`hookFinished error the report of page ${sender.id} is empty`);
    else if (!this.view) this.earlyReports.push({ sender, report });
    else if (sender.id === this.view.page.id) this.takeReport(report.hookName ?? '');
  }

  private takeReport(finished: string): void {
    const { asked } = this;
    const hook = asked?.hook;
    const { LOAD, BOOTSTRAP, DESTROY } = Hooks;
    if (finished === LOAD && hook !== LOAD && hook !== DESTROY) {
      // Some pages report twice that they have loaded; they would get their parameters twice.
      if (hook === BOOTSTRAP) return;
      const back = this.listener.reloaded();
      inBackground(`return of ${this.config.containerName}`, back);
      asked?.resolve(back);
    } else if (hook !== DESTROY || finished === DESTROY || finished === LOAD) {
      // A late word on something else is no good-bye.
      asked?.resolve(finished);
    }
  }

  tell(signals: unknown[]): void {
    const text = JSON.stringify(signals);
    ContainerLog.info(`receiveSignal(${text})`);
    void this.run(`void receiveSignal(${text})`, '信令');
  }

  /** Ends the wait for what the page was asked. */
  overtake(why: Error): void {
    if (this.asked?.hook === Hooks.DESTROY) this.asked.resolve(Hooks.DESTROY);
    else this.asked?.reject(why);
  }

  /** Takes the view off the screen. What its page does from now on is no longer heard. */
  end(why: Error): void {
    if (this.hasEnded) return;
    this.hasEnded = true;
    this.overtake(why);
    for (const stop of this.unwatch) stop();
    this.giveBack();
  }

  /** Gives the view back, also one that the window has made and not yet handed over. */
  private giveBack(): void {
    const { containerName, hostWindow } = this.config;
    if (!this.view) {
      if (hostWindow.checkAlive(containerName)) {
        inBackground(`end of ${containerName}`, hostWindow.destroyBrowserView(containerName));
      }
    } else if (!this.view.page.isDestroyed) this.view.remove();
  }
}
