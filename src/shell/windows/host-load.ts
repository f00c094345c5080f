import type { Protocol } from 'devtools-protocol';
import type { EngineSession } from '../engine/session';
import type { AsyncQueue } from '../tools/async-queue';
import { within } from '../tools/time-limit';
import { HOST_BINDING, HOST_GLOBAL } from './host-page';

/**
 * One load of a window's host page. It has succeeded when the page has its first frame. Afterwards, it still passes on the
 * frames that the page adds.
 */
export class HostLoad {
  /** "replacing": the page of the load before may still arrive, but its frames don't count, because they vanish with it. */
  private stage: 'replacing' | 'arriving' | 'over' = 'arriving';
  private loaderId: string | undefined;
  /**
   * New frames whose first, empty page has not arrived yet. A frame is used only after that, or the empty page could
   * replace the one that is loaded.
   */
  private readonly emptyFrameIds = new Set<string>();
  private settle: (error?: Error) => void = () => {};
  private readonly whenSucceeded = new Promise<true>((resolve, reject) => {
    this.settle = error => (error ? reject(error) : resolve(true));
  });

  constructor(
    private readonly session: EngineSession,
    private readonly newFrameIds: AsyncQueue<string>,
  ) {}

  /** Begins this load, because the one before takes too long. */
  async replaceEarlier(url: string): Promise<void> {
    this.stage = 'replacing';
    this.loaderId = (await this.session.send('Page.navigate', { url })).loaderId;
    if (this.stage === 'replacing') await this.follow();
  }

  /** Follows this load, which the browser has begun already. */
  async follow(): Promise<void> {
    const { session } = this;
    const [{ frameTree }] = await Promise.all([
      session.send('Page.enable').then(() => session.send('Page.getFrameTree')),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: HOST_BINDING }),
    ]);
    this.onNavigated(frameTree.frame);
    // The page was there before the shell listened, so its frame was never reported. A new frame is.
    if (frameTree.childFrames && this.stage === 'arriving') {
      await session.send('Runtime.evaluate', { expression: `${HOST_GLOBAL}.renewFrame()` });
    }
  }

  /** False if the load takes longer. It is then over. */
  async succeedsWithin(limitMs: number): Promise<boolean> {
    const hasSucceeded = await within(this.whenSucceeded, limitMs);
    this.stage = 'over';
    return hasSucceeded ?? false;
  }

  /** `error`: why the page will never be there. */
  end(error?: Error): void {
    this.stage = 'over';
    this.settle(error);
  }

  onFrameAttached(frameId: string): void {
    if (this.stage === 'replacing') return;
    this.emptyFrameIds.add(frameId);
    this.end();
  }

  onNavigated({ id, loaderId, name }: Protocol.Page.Frame): void {
    if (this.stage === 'replacing' && loaderId === this.loaderId) this.stage = 'arriving';
    // The frame with a name marks typing. No page is loaded into it.
    if (this.emptyFrameIds.delete(id) && !name) this.newFrameIds.add(id);
  }
}
