import type { EngineSession } from '../engine/session';
import { addressMap } from '../network/address-map';
import { pageUrlsOf } from '../network/frame-pages';
import type { OpenFrames } from '../network/open-frames';
import type { Requester } from '../network/page-finder';
import type { SentForm } from '../network/sent-form';
import type { ShellPage } from '../pages/page';
import { isTrueInPage, WAS_CLICKED_EXPRESSION } from '../pages/page-scripts';

const LEAD_BACK_INTERVAL_MS = 30_000;
/** A page that tries to break out of a frame does that as it arrives. */
const ARRIVING_MS = 5000;
const WAS_JUST_CLICKED_EXPRESSION = 'navigator.userActivation.isActive';

export interface TopNavigationOwner {
  readonly frames: OpenFrames;
  pageOfSession(session: EngineSession): ShellPage | undefined;
  findRequester(frameId: string, session: EngineSession): Requester | null;
  isTrustedUrl(url: string): boolean;
  isCourseware(url: string): boolean;
  isOfService(page: Pick<ShellPage, 'url' | 'kind'>): boolean;
}

/**
 * Pages expect `top` to be the page of their window or view, but it is the host page. So when a frame navigates `top`, the
 * page of its window or view is navigated instead.
 */
export class TopNavigation {
  /** When a stranger's frame last led a page back to the service without a click. */
  private ledBackAt = Number.NEGATIVE_INFINITY;
  /** Where pages have last navigated the top window to. */
  private readonly lastAddresses = new WeakMap<ShellPage, string>();

  constructor(private readonly owner: TopNavigationOwner) {}

  /** Loads the address if the frame may navigate its page. `form` is what the frame sends there. */
  async navigate(session: EngineSession, frameId: string, url: string, form?: SentForm): Promise<void> {
    const { owner } = this;
    const page = owner.pageOfSession(session);
    const rootId = page?.session?.target.id;
    const frame = owner.findRequester(frameId, session)?.frame;
    if (!page || !rootId || !frame) return;
    // A stranger's page answers for all frames in it.
    const pageUrls = pageUrlsOf(frame);
    const isTrusted = pageUrls
      .slice(0, -1)
      .every(address => owner.isOfService({ url: addressMap.fromEngine(address), kind: 'view' }));
    const isAllowed =
      session.target.id === rootId
        ? this.mayNavigateItself(page, session, url)
        : isTrusted || this.mayNavigateOuterPage(session, url, rootId);
    if (!(await isAllowed)) return;
    const navigatorUrl =
      pageUrls.find(address => !owner.isTrustedUrl(addressMap.fromEngine(address))) ?? pageUrls[0] ?? '';
    const forget = owner.frames.noteNavigation(rootId, { fromUrl: navigatorUrl, toUrl: url, form });
    await page.loadForFrame(url).finally(forget);
  }

  /**
   * False for a page that is trying to break out of a frame: it leads the top window to its own address, as it has just
   * done, and would do so without end.
   */
  private async mayNavigateItself(page: ShellPage, session: EngineSession, url: string): Promise<boolean> {
    const [currentAddress, nextAddress] = [page.url, addressMap.fromEngine(url)].map(address =>
      address.replace(/[?#].*/s, ''),
    );
    const isRepeated = currentAddress === nextAddress && this.lastAddresses.get(page) === url;
    this.lastAddresses.set(page, url);
    return (
      !isRepeated ||
      (await isTrueInPage(session, `${WAS_JUST_CLICKED_EXPRESSION} || performance.now() > ${ARRIVING_MS}`))
    );
  }

  /**
   * Whether a nested frame that a stranger or courseware answers for may navigate the page around it. It may lead to
   * online pages only, and as in any browser it needs a click for that, unless it leads back, as after a payment: to the
   * service or to the site of the page whose frame is `rootId`.
   */
  private async mayNavigateOuterPage(session: EngineSession, url: string, rootId: string): Promise<boolean> {
    const { owner } = this;
    const targetUrl = addressMap.fromEngine(url);
    if (!/^https?:/.test(targetUrl) || owner.isCourseware(targetUrl)) return false;
    if (await isTrueInPage(session, WAS_CLICKED_EXPRESSION)) return true;
    const leadsBack = owner.isTrustedUrl(targetUrl) || owner.frames.hasShown(rootId, new URL(url).origin);
    // Otherwise the frame could load the home page again and again.
    if (!leadsBack || performance.now() - this.ledBackAt < LEAD_BACK_INTERVAL_MS) return false;
    this.ledBackAt = performance.now();
    return true;
  }
}
