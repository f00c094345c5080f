import type { RunningEngine } from '../engine/engine-start';
import type { EngineSession } from '../engine/session';
import { ShellError } from '../tools/errors';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';
import { Host } from './host';
import type { DialogEvents } from './host-dialogs';

/** Developer tools and what the engine shows of itself, but for the page of a new tab. */
const ENGINE_PAGE_PATTERN = /^(devtools|chrome):(?!\/\/new-?tab)/;

/**
 * Without an opener each window has a process of its own. If a window were opened empty, and sent to its page only then,
 * the browser would start two more processes, and end them again.
 */
const createOpenWindowScript = (address: string) =>
  `open('${address}', '_blank', 'popup,noopener,width=400,height=300')`;
/** If no window has opened by then, the browser has dropped the request. Each further try gets twice the time. */
const FIRST_OPEN_LIMIT_MS = 10_000;

const ENDING_LIMIT_MS = 500;
const MAX_CRASHES = 5;

/**
 * The engine's windows. The browser brings one along and ends with its last one, so one is always kept: the next window
 * of the client moves into it.
 */
export class HostPool {
  private readonly hosts = new Set<Host>();
  private readonly spareHosts: Host[] = [];
  /** Ids of all windows so far: one that closes may just have opened the next. */
  private readonly openerIds = new Set<string>();
  /** Callbacks of those who wait for a new window, the oldest first. */
  private readonly waiters: ((host: Host) => void)[] = [];
  private readonly whenFirstHostOpen: Promise<Host>;
  private resolveFirstHost: (host: Host) => void = () => {};

  constructor(
    readonly engine: RunningEngine,
    private readonly onDialogOpened: (host: Host, ...dialog: DialogEvents['opened']) => void,
  ) {
    this.whenFirstHostOpen = new Promise(resolve => {
      this.resolveFirstHost = resolve;
    });
    engine.onSession(session => {
      if (session.target.type === 'page') inBackground(this.onWindowOpened(session));
    });
  }

  get hasDialog(): boolean {
    return [...this.hosts].some(host => host.dialogs.isOpen);
  }

  /** Ends the dialogs of frames that have gone, or are about to. */
  endDialogs(isGone: (frameId: string) => boolean): void {
    for (const host of this.hosts) host.dialogs.endIfGone(isGone);
  }

  isHostFrame(frameId: string): boolean {
    return this.hostOf(frameId) !== undefined;
  }

  hostOf(frameId: string): Host | undefined {
    return [...this.hosts].find(host => host.session.target.id === frameId);
  }

  /** An engine window that no window of the client uses: the spare one, or a new one. */
  async openHost(): Promise<Host> {
    await this.whenFirstHostOpen;
    const spare = this.spareHosts.pop();
    await spare?.whenPutAway;
    return spare ?? this.openAnother();
  }

  /** Any window that can hold a page out of sight. */
  async findAnyHost(): Promise<Host> {
    await this.whenFirstHostOpen;
    return [...this.hosts].at(-1)!;
  }

  /** The window is closed when its pages have ended, or kept for the next one once `whenFree` has settled. */
  release(host: Host, whenEnded: Promise<unknown>, whenFree: Promise<void>): void {
    // The user has closed it together with a dialog.
    if (host.session.isClosed) return;
    if (this.hosts.size === 1) {
      this.spareHosts.push(host);
      host.putAway(whenFree);
      return;
    }
    // Hidden at once: the client's window has closed, but its pages may still save their work.
    inBackground(host.native.setShown(false));
    // Announced before the engine closes the window with all frames in it.
    host.announceClosing();
    inBackground(this.close(host, whenEnded));
  }

  private async close(host: Host, whenEnded: Promise<unknown>): Promise<void> {
    // A window that can't be hidden would stay in sight for as long as its page hangs, so it is minimised.
    if (!(await within(whenEnded, ENDING_LIMIT_MS))) host.putAway();
    await whenEnded;
    const { session } = host;
    if (session.isClosed) return;
    await this.engine.browser.send('Target.closeTarget', { targetId: session.target.id });
  }

  private async openAnother(): Promise<Host> {
    const whenOpened = new Promise<Host>(resolve => this.waiters.push(resolve));
    for (let attempt = 0; ; attempt++) {
      await this.runInAnyHost(createOpenWindowScript(this.engine.hostAddress));
      const host = await within(whenOpened, FIRST_OPEN_LIMIT_MS * 2 ** attempt);
      if (host) return host;
      console.warn('the browser was asked for a window and opened none');
    }
  }

  /** Runs the script in one of the windows. If that one closes meanwhile, the next one is tried. */
  private async runInAnyHost(expression: string): Promise<void> {
    for (const host of this.hosts) {
      const { session } = host;
      const run = () => session.send('Runtime.evaluate', { expression, userGesture: true });
      try {
        await run().catch(async error => {
          if (session.isClosed || error.kind === 'refused') throw error;
          // The host page was just being loaded again, and the script was lost with the old document.
          await host.whenReady;
          await run();
        });
        return;
      } catch (error) {
        if (!session.isClosed) throw error;
      }
    }
    throw new ShellError('engine', 'the browser has no window left');
  }

  private addHost(session: EngineSession): Host {
    const host = new Host(session, this.engine);
    this.hosts.add(host);
    this.openerIds.add(session.target.id);
    host.dialogs.on('opened', (...dialog) => this.onDialogOpened(host, ...dialog));
    // Some virus scanners end each process that shows pages. The client would run unseen, and keep later starts away.
    host.on('crashed', () => {
      // While one window works, the browser stays: a class may be going on there.
      if ([...this.hosts].every(({ recentCrashCount }) => recentCrashCount >= MAX_CRASHES))
        this.engine.kill();
    });
    host.on('closed', () => {
      this.hosts.delete(host);
      if (this.spareHosts.includes(host)) this.spareHosts.splice(this.spareHosts.indexOf(host), 1);
    });
    return host;
  }

  private async onWindowOpened(session: EngineSession): Promise<void> {
    const isFirst = this.hosts.size === 0;
    if (!isFirst && !this.openerIds.has(session.target.opener ?? '')) return this.refuseWindow(session);
    const host = this.addHost(session);
    const waiter = this.waiters.shift();
    if (waiter) return waiter(host);
    this.spareHosts.push(host);
    if (isFirst) this.resolveFirstHost(host);
    // Nobody waits for this window: the browser was slow and has been asked twice.
    else host.putAway();
  }

  /** Closes a window that a page has opened. The page is blocked until the new window may run, so that is allowed first. */
  private async refuseWindow(session: EngineSession): Promise<void> {
    const { browser } = this.engine;
    const { id: targetId } = session.target;
    await session.send('Runtime.runIfWaitingForDebugger');
    const { targetInfo } = await browser.send('Target.getTargetInfo', { targetId });
    if (!ENGINE_PAGE_PATTERN.test(targetInfo.url)) await browser.send('Target.closeTarget', { targetId });
  }
}
