import { access } from 'node:fs/promises';
import { join } from 'node:path';
import { inBackground } from '../base/log/background';
import { ContainerLog } from '../base/log/logger';
import { createDeferred, type Deferred } from '../base/tools/deferred';
import { messageOf } from '../base/tools/failures';
import { serve } from '../network/serve-channels';
import { messages, network } from '../shell';
import { within } from '../shell/tools/time-limit';
import type { Page, Unsubscribe } from '../shell/types';
import { Hooks } from '../vocabulary';
import { containerMessages, type HookReport } from '../vocabulary/contracts/second-generation';
import {
  CONTAINER_TIMEOUT_TIME,
  type ContainerConfig,
  type ContainerLoadOptions,
  type ContainerView,
} from './container-config';

/** A page that hasn't run the script of its DESTROY hook by then hangs, and is not waited for any longer. */
const SCRIPT_LIMIT_MS = 2000;

/** A hook that a reset makes useless is not waited for any longer. Some pages never report a hook that has failed. */
const USELESS_HOOK_LIMIT_MS = 5000;

const UNRESPONSIVE = '容器页面没有响应';

/** Where a window puts the view; what is left out stands in the container's configuration. */
export type Placement = Partial<Omit<ContainerLoadOptions, 'name' | 'sourceType' | 'url'>>;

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

/** Rejects a wait for an activity's page when the activity has ended, or was given something else to do, meanwhile. */
export class ActivityOverError extends Error {}

export interface LentPageListener {
  /** The page's process has ended, or the page doesn't run the script of a hook. */
  onLost(why: string): void;
  /** The page was reported as unresponsive, and doesn't run a test script either. */
  onHang(why: string): void;
  /** Somebody else has ended the view, as the help centre does. */
  onTakenAway(): void;
  /** The page has reloaded by itself. Settles when its state is restored. */
  onReload(): Promise<string>;
}

/** A view that a window lends for one load of a page. The page is driven by hooks, each of which it acknowledges. */
export class LentView {
  private view: ContainerView | undefined;
  private hasEnded = false;
  /** The hook that the page is running. Settles with the name of the hook that the page reports as finished. */
  private currentTask:
    | (Deferred<string> & { hook: Hooks; isSent: boolean; send(): Promise<void> })
    | undefined;
  /** The page has another document than the one that has reported LOAD. */
  private hasNewDocument = false;
  /** Reports that came before the window handed over the view. Only then is it known whether they are from its page. */
  private readonly earlyReports: { sender: Pick<Page, 'id'>; report: HookReport }[] = [];
  private readonly subscriptions: Unsubscribe[] = [];

  constructor(
    private readonly config: ContainerConfig,
    /** Milliseconds that the page has to run a hook's script, and again to report the hook. */
    private readonly limitMs: number,
    private readonly listener: LentPageListener,
  ) {}

  get page(): Page | undefined {
    return this.view?.page;
  }

  /** Loads the page. LOAD is never sent to a page: the page reports it by itself when it is ready. */
  load(placement: Placement): Promise<string> {
    const fail = (error: unknown) => {
      ContainerLog.error(`Hooks.LOAD error ${messageOf(error)} `);
      throw error;
    };
    return this.runTask(Hooks.LOAD, () => this.borrow(placement).catch(fail));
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
    const hookFinished = ({ page }: { page: Page }, report: HookReport) => this.receiveReport(page, report);
    this.subscriptions.push(serve(messages, containerMessages, { hookFinished }));
    this.view = await hostWindow.load({ ...this.completePlacement(placement), name, sourceType, url });
    // The activity ended while the window was making the view.
    if (this.hasEnded) return this.giveBack();
    this.subscriptions.push(
      this.view.page.on('did-navigate', () => {
        this.hasNewDocument = true;
      }),
      this.view.page.on('process-gone', () => this.listener.onLost('容器页面进程丢失')),
      this.view.page.on('destroyed', () => this.listener.onTakenAway()),
      this.view.page.on('unresponsive', () =>
        inBackground(`responsiveness check of ${name}`, this.checkResponsive()),
      ),
    );
    for (const { sender, report } of this.earlyReports.splice(0)) this.receiveReport(sender, report);
  }

  private completePlacement(placement: Placement) {
    const { location, zIndex, urlSearch, parentBVName } = this.config;
    return {
      x: placement.x ?? (location.x || 0),
      y: placement.y ?? (location.y || 0),
      width: placement.width ?? (location.width || 1280),
      height: placement.height ?? (location.height || 720),
      zIndex: placement.zIndex ?? zIndex,
      urlSearch: placement.urlSearch ?? urlSearch,
      parentBVName: placement.parentBVName ?? parentBVName,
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
    return this.runTask(hook, () => this.run(script, '生命周期'));
  }

  /**
   * Waits first until `sendHook` is done or the page has reported the hook, which takes a hung page forever, and then for
   * the report. Each wait has its own limit.
   */
  private async runTask(hook: Hooks, sendHook: () => Promise<void>): Promise<string> {
    const task = {
      hook,
      isSent: false,
      async send(): Promise<void> {
        task.isSent = false;
        await sendHook();
        task.isSent = true;
      },
      ...createDeferred<string>(),
    };
    this.currentTask = task;
    const limitMs = hook === Hooks.DESTROY ? SCRIPT_LIMIT_MS : this.limitMs;
    const whenResponded = Promise.race([task.send(), task.promise]).then(() => true);
    try {
      if (await within(whenResponded, limitMs)) {
        const finishedHook = await within(task.promise, this.limitMs);
        if (finishedHook !== null) return finishedHook;
        if (hook === Hooks.LOAD) this.page?.markAsHanging();
      } else {
        this.page?.markAsHanging();
        this.listener.onLost(UNRESPONSIVE);
      }
      const message = `容器任务超时 name=${this.config.containerName} task=${hook}`;
      throw new ContainerTaskError(this.config, hook, message, true);
    } catch (error) {
      const isKnown = error instanceof ContainerTaskError || error instanceof ActivityOverError;
      throw isKnown ? error : new ContainerTaskError(this.config, hook, messageOf(error));
    } finally {
      if (this.currentTask === task) this.currentTask = undefined;
    }
  }

  /** Runs a test script in an unresponsive page. The page may only be busy, so it gets time. */
  private async checkResponsive(): Promise<void> {
    const whenResponded = this.run('0', '心跳').then(() => true);
    const isUnresponsive = !(await within(whenResponded, CONTAINER_TIMEOUT_TIME));
    if (isUnresponsive && !this.hasEnded) this.listener.onHang(UNRESPONSIVE);
  }

  /** Settles when the page has run it; `subject` names the script in the log. */
  async run(script: string, subject: string): Promise<void> {
    try {
      await this.page?.executeJavaScript(script);
    } catch (error) {
      ContainerLog.error(`容器的bv实例不存在, ${subject}处理失败: ${error}`);
    }
  }

  /** Takes a hook report of any page, and ignores it unless it is from this view's own page. */
  receiveReport(sender: Pick<Page, 'id'>, report: HookReport | undefined): void {
    if (!report) ContainerLog.error(`hookFinished error the report of page ${sender.id} is empty`);
    else if (!this.view) this.earlyReports.push({ sender, report });
    else if (sender.id === this.view.page.id) this.handleReport(report.hookName ?? '');
  }

  private handleReport(finishedHook: string): void {
    const { currentTask: task } = this;
    const hook = task?.hook;
    const { LOAD, BOOTSTRAP, DESTROY } = Hooks;
    const isReloaded = finishedHook === LOAD && this.hasNewDocument;
    if (isReloaded) this.hasNewDocument = false;
    if (finishedHook === LOAD && hook !== LOAD && hook !== DESTROY) {
      if (hook === BOOTSTRAP) {
        // Some pages report LOAD twice. Taken for a reload, the second report would send the parameters twice.
        // A script that still waits for the document reaches the new one by itself.
        if (isReloaded && task?.isSent) void task.send();
        return;
      }
      const whenRestored = this.listener.onReload();
      inBackground(`return of ${this.config.containerName}`, whenRestored);
      task?.resolve(whenRestored);
    } else if (hook !== DESTROY || finishedHook === DESTROY || finishedHook === LOAD) {
      // While DESTROY runs, a late report of another hook doesn't count as its end. A reload does.
      task?.resolve(finishedHook);
    }
  }

  sendSignals(signals: unknown[]): void {
    const text = JSON.stringify(signals);
    ContainerLog.info(`receiveSignal(${text})`);
    void this.run(`void receiveSignal(${text})`, '信令');
  }

  /** Ends the wait for the hook that the page is running. */
  cancelHook(why: Error): void {
    if (this.currentTask?.hook === Hooks.DESTROY) this.currentTask.resolve(Hooks.DESTROY);
    else this.currentTask?.reject(why);
  }

  /** Calls `listener` unless the hook that the page is running is done soon. */
  whenHookIsSlow(listener: () => void): void {
    const { currentTask } = this;
    if (currentTask) setTimeout(() => this.currentTask === currentTask && listener(), USELESS_HOOK_LIMIT_MS);
  }

  /** Takes the view off the screen. Events and reports of its page are ignored from now on. */
  end(why: Error): void {
    if (this.hasEnded) return;
    this.hasEnded = true;
    this.cancelHook(why);
    for (const unsubscribe of this.subscriptions) unsubscribe();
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
