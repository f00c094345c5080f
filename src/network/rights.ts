/**
 * Whose page it is, and what it may do. Pages of any site can lie in a window, and each has a host object. What isn't in
 * a page's row isn't allowed.
 *
 * Courseware lies beside trusted pages all day, so nobody gets more through another: a frame may do no more than the page
 * around it, a view no more than courseware that has opened it, and only the client speaks in its own name
 * (`eventOfPages`). Without the engine's web security pages of one site also reach into each other: so each folder of the
 * disk is a site, and trusted origins have a process of their own.
 */
import { IpcLog } from '../base/log/logger';
import type { MessageEvent, Page } from '../shell/types';
import type { Channel, Deed, Right } from '../vocabulary/contracts/channel';
import { tableOf } from '../vocabulary/table';
import { isLessonFile, isLessonsFolder, isLessonsOwn } from './lesson-files';
import { isClassEntry, isClassState, isLessonsEntry, isLessonsEvent, isLessonsState } from './lesson-names';
import { isFarAway, isForLessons } from './nearby';
import { isClientPage, isFetchedPage, isServicePage, originOf, trustedOrigins } from './service-pages';

export type Whose =
  /** Ships with the client. */
  | 'client'
  /** A main page of the service. */
  | 'service'
  /** A classroom that the client has fetched, in the window's own place. */
  | 'room'
  /** Everything else that it has fetched, and whatever that has opened: questions, games, the pages in them. */
  | 'courseware'
  /** A frame within a page, or a page of another host of the service. */
  | 'guest'
  /** The engine's page for a failed load: whoever has another page of that site speaks through it. */
  | 'failed'
  | 'stranger';

type Rule = (wish: unknown) => boolean;
/** What a page asks for by name, and whose pages it changes and ends. */
type Rights = Readonly<Partial<Record<Right | 'reaches', Rule>>>;

const anything: Rule = () => true;
const of =
  (...words: readonly (Deed | Whose)[]): Rule =>
  wish =>
    (words as readonly unknown[]).includes(wish);

const COURSEWARE: Rights = {
  asks: of('calling', 'failing', 'filing'),
  reaches: of('courseware', 'guest', 'failed', 'stranger'),
  reads: isLessonFile,
  changes: isLessonsOwn,
  replaces: isLessonsFolder,
  fetches: isForLessons,
  remembers: isLessonsState,
  stores: isLessonsEntry,
  announces: isLessonsEvent,
};
/** A classroom says which class this is, and runs it. */
const CLASSROOM: Rights = {
  ...COURSEWARE,
  remembers: isClassState,
  stores: isClassEntry,
  announces: anything,
};
const ALL: Rights = tableOf(Object.keys(COURSEWARE), () => anything);

export const RIGHTS: Readonly<Record<Whose, Rights>> = {
  client: ALL,
  service: { ...ALL, asks: of('calling', 'failing', 'guiding', 'filing', 'acting') },
  room: { ...CLASSROOM, asks: of('calling', 'failing', 'guiding', 'filing') },
  courseware: COURSEWARE,
  guest: { ...CLASSROOM, asks: of('calling', 'failing', 'guiding'), fetches: anything },
  failed: { asks: of('failing') },
  stranger: { fetches: isFarAway },
};

type Sender = Pick<MessageEvent, 'frame' | 'page' | 'window'>;

/** Views that courseware was in, has opened or led elsewhere: what is shown there may do no more than courseware. */
const lentViews = new WeakSet<Page>();

/** Told by where the engine shows which address, never by what a page says. */
export function whoseIs(asked: Sender | Page): Whose {
  const { page, window } = 'page' in asked ? asked : { page: asked, window: asked.window };
  const { url, isMainFrame } = 'page' in asked ? asked.frame : { url: asked.url, isMainFrame: true };
  if (isMainFrame && !lentViews.has(page)) {
    if (isClientPage(url)) return 'client';
    if (trustedOrigins().includes(originOf(url))) return 'service';
    if (url.startsWith('chrome-error:')) return 'failed';
    // What courseware has written itself is no classroom, wherever it is shown.
    if (isFetchedPage(url) && page === window?.page && !isLessonsOwn(url)) return 'room';
  }
  // Pages reach into the frames in them.
  const whose = whoseFrame(url, isMainFrame ? url : page.url);
  return whose === 'guest' && lentViews.has(page) ? 'courseware' : whose;
}

/** Whose a frame is, by its address and those of the pages around it. */
export function whoseFrame(...addresses: string[]): 'guest' | 'courseware' | 'stranger' {
  if (!addresses.every(isServicePage)) return 'stranger';
  return addresses.some(isFetchedPage) ? 'courseware' : 'guest';
}

/** A refusal leaves one line: what was called, the page's row, and its wish. */
function isGranted(
  whose: Whose,
  right: keyof Rights,
  wish: unknown,
  call: string,
  { frame }: Sender,
): boolean {
  if (RIGHTS[whose][right]?.(wish)) return true;
  IpcLog.error(`${call}: 不受信任的发送者，已忽略`, `${whose} ${right} ${wish}`, originOf(frame.url));
  return false;
}

/** Whether the page may make this call, for all that it names. */
export function mayAsk(
  { deed, wishes = {} }: Pick<Channel, 'deed' | 'wishes'>,
  call: string,
  sender: Sender,
  args: readonly unknown[] = [],
): boolean {
  const whose = whoseIs(sender);
  // It may lead its view to any page, with words of its own in the address.
  if (whose === 'courseware' && sender.page.kind === 'view') lentViews.add(sender.page);
  return (
    isGranted(whose, 'asks', deed, call, sender) &&
    (Object.keys(wishes) as Right[])
      .filter(right => RIGHTS[whose][right] !== anything)
      .flatMap(right => wishes[right]!(...args).map(wish => [right, wish] as const))
      .every(([right, wish]) => !wish || isGranted(whose, right, wish, call, sender))
  );
}

/** Whether it may change, cover and end the other one. */
export const mayReach = (sender: Sender, page: Page, call: string): boolean =>
  isGranted(whoseIs(sender), 'reaches', whoseIs(page), call, sender);

/**
 * A page has opened a view, or leads it elsewhere. `end` takes the view away when an untrusted opener has gone: nobody
 * else would end what a question or a game has opened, and it would lie there for good.
 */
export function lend(view: Page, opener: Sender | Page, end?: () => void): void {
  const whose = whoseIs(opener);
  if (whose === 'courseware') lentViews.add(view);
  if (end && !RIGHTS[whose].asks?.('acting'))
    ('page' in opener ? opener.page : opener).once('destroyed', end);
}
