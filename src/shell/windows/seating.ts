import type { OpenFrames } from '../network/open-frames';
import type { ShellPage } from '../pages/page';
import { inBackground } from '../tools/in-background';
import type { Host } from './host';

/** A page's frame, and the engine's window that it belongs to. */
export interface Seat {
  readonly host: Host;
  readonly frameId: string;
}

/** Which page lives in which frame of which window. */
export class Seating {
  private readonly seats = new Map<ShellPage, Promise<Seat>>();
  private readonly pageByFrameId = new Map<string, ShellPage>();

  pageIn(frameId: string): ShellPage | undefined {
    return this.pageByFrameId.get(frameId);
  }

  /** The page whose frame this is, or lies in. */
  pageAround(frameId: string, frames: OpenFrames): ShellPage | undefined {
    for (const [rootId, page] of this.pageByFrameId) if (frames.isWithin(frameId, rootId)) return page;
    return undefined;
  }

  /** The page's seat; a page without one gets it in the window that `findHost` returns. */
  findOrMakeSeat(page: ShellPage, findHost: () => Promise<Host>): Promise<Seat> {
    const existingSeat = this.seats.get(page);
    if (existingSeat) return existingSeat;
    return this.keepSeat(page, this.makeSeat(page, findHost()));
  }

  /** A frame that could not be made is forgotten, so the next use tries again. */
  private keepSeat(page: ShellPage, pendingSeat: Promise<Seat>): Promise<Seat> {
    this.seats.set(page, pendingSeat);
    pendingSeat.catch(() => {
      if (this.seats.get(page) === pendingSeat) this.seats.delete(page);
    });
    return pendingSeat;
  }

  /** A frame cannot leave its window: in another one the page starts again. */
  move(page: ShellPage, nextHost: Promise<Host>): void {
    inBackground(this.keepSeat(page, this.reseat(page, this.seats.get(page), nextHost)));
  }

  private async reseat(
    page: ShellPage,
    previousSeat: Promise<Seat> | undefined,
    nextHost: Promise<Host>,
  ): Promise<Seat> {
    const [seat, host] = await Promise.all([previousSeat?.catch(() => undefined), nextHost]);
    if (seat?.host === host) return seat;
    if (seat) inBackground(this.leave(page, seat));
    const nextSeat = await this.makeSeat(page, nextHost);
    page.onMoved();
    return nextSeat;
  }

  private async makeSeat(page: ShellPage, nextHost: Promise<Host>): Promise<Seat> {
    const host = await nextHost;
    const frameId = await host.addFrame(page.id);
    this.pageByFrameId.set(frameId, page);
    // Nothing would remove the listeners below if the page has ended already. `remove` takes its frame away.
    if (page.isDestroyed) return { host, frameId };
    page.followHost(host.session, frameId);
    const onHostClosed = () => inBackground(this.onFrameLost(page, frameId));
    // A window announces early that it closes. A page that got its frame after that still learns it from the session.
    const subscriptions = [
      host.on('closed', onHostClosed),
      host.session.onClosed(onHostClosed),
      host.on('news', news => {
        if (news.is === 'last-word') page.port.receiveLastWord(news.word, news.origin, frameId);
        if (news.is === 'too-many-messages' && news.pageId === page.id) page.endFramesOf(news.origin);
      }),
    ];
    page.once('destroyed', () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    });
    return { host, frameId };
  }

  /** Called when the frame's window has closed. A view that was only kept there moves to another window. */
  private async onFrameLost(page: ShellPage, frameId: string): Promise<void> {
    if (this.pageByFrameId.get(frameId) !== page) return;
    page.unfollowHost();
    // A page that is on its way to another window has lost nothing.
    const seat = await this.seats.get(page);
    if (seat?.frameId === frameId && this.forget(page, frameId)) page.onMoved();
  }

  private forget(page: ShellPage, frameId: string): boolean {
    if (this.pageByFrameId.get(frameId) !== page) return false;
    this.seats.delete(page);
    return this.pageByFrameId.delete(frameId);
  }

  /** Takes the page out of sight; it lives on. */
  park(page: ShellPage): void {
    const pendingSeat = this.seats.get(page);
    if (pendingSeat) inBackground(pendingSeat.then(({ host }) => host.call('park', page.id)));
  }

  remove(page: ShellPage): void {
    const pendingSeat = this.seats.get(page);
    this.seats.delete(page);
    if (pendingSeat) inBackground(pendingSeat.then(seat => this.leave(page, seat)));
  }

  private async leave(page: ShellPage, { host, frameId }: Seat): Promise<void> {
    this.pageByFrameId.delete(frameId);
    await host.call('remove', page.id);
  }

  /** Forgets the seats in a window whose process has gone, and returns their pages. */
  async forgetSeatsIn(host: Host): Promise<ShellPage[]> {
    const lostPages: ShellPage[] = [];
    for (const [page, pendingSeat] of [...this.seats]) {
      // A seat that was being made fails by itself.
      const seat = await pendingSeat.catch(() => null);
      if (seat?.host === host && this.forget(page, seat.frameId)) lostPages.push(page);
    }
    return lostPages;
  }
}
