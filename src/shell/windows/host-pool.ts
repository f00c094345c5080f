import { randomUUID } from 'node:crypto';
import type { Engine, EngineRecord, EngineSession } from '../engine/session';
import { ShellError } from '../errors';
import { inBackground } from '../in-background';
import { Host } from './host';
import type { X11Desktop } from './x11-desktop';

/** Developer tools and what the engine shows of itself. */
const ENGINE_PAGE = /^(devtools|chrome):/;

interface Expected {
  address: string;
  arrived: (session: EngineSession) => void;
}

/**
 * The engine's windows. The browser brings one along and ends with its last one, so one is always kept: the next window
 * of the client moves into it.
 */
export class HostPool {
  private readonly hosts = new Set<Host>();
  private readonly spare: Host[] = [];
  private expected: Expected[] = [];
  private readonly first: Promise<Host>;
  private meetFirst: (host: Host) => void = () => {};

  constructor(
    readonly engine: Engine,
    private readonly desktop: Promise<X11Desktop | null>,
  ) {
    this.first = new Promise(resolve => {
      this.meetFirst = resolve;
    });
    engine.onSession(session => {
      if (session.target.type === 'page') inBackground(this.meet(session));
    });
  }

  isHostFrame(frameId: string): boolean {
    return this.hostOf(frameId) !== undefined;
  }

  hostOf(frameId: string): Host | undefined {
    return [...this.hosts].find(host => host.session.target.id === frameId);
  }

  /** A window that is on no display yet, or the first one. */
  async open(): Promise<Host> {
    await this.first;
    return this.spare.pop() ?? this.openAnother();
  }

  /** Any window that can hold a page out of sight. */
  async any(): Promise<Host> {
    await this.first;
    return [...this.hosts].at(-1)!;
  }

  /** True when the window was closed, false when it is kept for the next one. */
  release(host: Host): boolean {
    if (this.hosts.size - this.spare.length === 1 && this.spare.length === 0) {
      this.spare.push(host);
      inBackground(host.putAway());
      return false;
    }
    this.hosts.delete(host);
    if (host.session.isClosed) return true;
    inBackground(this.engine.browser.send('Target.closeTarget', { targetId: host.session.target.id }));
    return true;
  }

  private async openAnother(): Promise<Host> {
    const address = `about:blank#${randomUUID()}`;
    const arrival = new Promise<EngineSession>(resolve => this.expected.push({ address, arrived: resolve }));
    // Without an opener each window has a process of its own.
    const expression = `open(${JSON.stringify(address)}, '_blank', 'popup,noopener,width=400,height=300')`;
    await this.runInAnyHost(expression);
    return this.take(await arrival);
  }

  /** The window that was asked may be closed meanwhile: then another one is. */
  private async runInAnyHost(expression: string): Promise<void> {
    for (const { session } of this.hosts) {
      try {
        await session.send('Runtime.evaluate', { expression, userGesture: true });
        return;
      } catch (error) {
        if (!session.isClosed) throw error;
      }
    }
    throw new ShellError('engine', 'the browser has no window left');
  }

  private take(session: EngineSession): Host {
    const host = new Host(session, this.engine.browser, this.desktop);
    this.hosts.add(host);
    host.on('closed', () => {
      this.hosts.delete(host);
      if (this.spare.includes(host)) this.spare.splice(this.spare.indexOf(host), 1);
    });
    return host;
  }

  private async meet(session: EngineSession): Promise<void> {
    if (this.hosts.size === 0 && this.expected.length === 0) {
      const host = this.take(session);
      this.spare.push(host);
      return this.meetFirst(host);
    }
    const address = this.expected.length > 0 ? await addressOf(session) : '';
    const expected = this.expected.find(entry => entry.address === address);
    if (!expected) return this.refuse(session);
    this.expected = this.expected.filter(entry => entry !== expected);
    expected.arrived(session);
  }

  /** A page opened it; the page's owner has been told the address. Its opener stands still until it has begun. */
  private async refuse(session: EngineSession): Promise<void> {
    const { browser } = this.engine;
    const { id: targetId } = session.target;
    await session.send('Runtime.runIfWaitingForDebugger');
    const { targetInfo } = await browser.send('Target.getTargetInfo', { targetId });
    if (!ENGINE_PAGE.test(targetInfo.url)) await browser.send('Target.closeTarget', { targetId });
  }
}

async function addressOf(session: EngineSession): Promise<string> {
  const { result }: EngineRecord = await session.send('Runtime.evaluate', { expression: 'location.href' });
  return result.value;
}
