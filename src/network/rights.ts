/**
 * Gives each page a role, which says what the page may do. Pages of any site can lie in a window, and each has a host
 * object. What isn't in a role's row of `RIGHTS` isn't allowed.
 *
 * Courseware lies beside trusted pages all day, so no page gains rights through another one: a frame may do no more
 * than the page around it, a view no more than the courseware that has opened it, and events of pages have other names
 * than the client's own (`channelOfPageEvent`). Without the engine's web security, pages of one site can also reach into
 * each other. So each piece of courseware is a site of its own, and trusted origins have their own processes.
 */
import { IpcLog } from '../base/log/logger';
import type { MessageEvent, Page, Window } from '../shell/types';
import type { ActionKind, Channel, Right } from '../vocabulary/contracts/channel';
import { tableOf } from '../vocabulary/table';
import { isLessonFile, isReplaceableLessonPath, isWritableLessonFile } from './rights/lesson-files';
import {
  isClassEntry,
  isClassState,
  isLessonEntry,
  isLessonEvent,
  isLessonState,
} from './rights/lesson-names';
import { isAllowedForCourseware, isPublicAddress } from './rights/nearby';
import {
  getTrustedOrigins,
  isClientPage,
  isFetchedPage,
  isOnlinePage,
  isOwnPage,
  originOf,
} from './rights/service-pages';

export type Role =
  /** Ships with the client. */
  | 'client'
  /** A main page of the service. */
  | 'service'
  /** A classroom that the client has fetched, shown as the window's own page. */
  | 'room'
  /**
   * Every other page that the client has fetched, and all that such a page has opened: questions, games, the pages in
   * them.
   */
  | 'courseware'
  /** A page of the service or the client, but no main page: a frame, or a page of another host of the service. */
  | 'guest'
  /** The engine's page for a failed load. Other pages of the same site can run scripts in it. */
  | 'failed'
  | 'stranger';

type Rule = (target: unknown) => boolean;
/**
 * What a page may name in its calls, for each kind of right. `reaches` has the roles of pages that it may change and
 * close, `signsIn` the addresses that get the student's cookies when the client requests them on behalf of the page.
 */
type Rights = Readonly<Partial<Record<Right | 'reaches' | 'signsIn', Rule>>>;

const anything: Rule = () => true;
const oneOf =
  (...names: readonly (ActionKind | Role)[]): Rule =>
  target =>
    (names as readonly unknown[]).includes(target);

const COURSEWARE_RIGHTS: Rights = {
  asks: oneOf('calling', 'failing', 'filing'),
  reaches: oneOf('courseware', 'guest', 'failed', 'stranger'),
  reads: isLessonFile,
  changes: isWritableLessonFile,
  replaces: isReplaceableLessonPath,
  fetches: isAllowedForCourseware,
  signsIn: address => isOnlinePage(String(address)),
  remembers: isLessonState,
  stores: isLessonEntry,
  announces: isLessonEvent,
};
/** A classroom says which class this is, and runs it. */
const CLASSROOM_RIGHTS: Rights = {
  ...COURSEWARE_RIGHTS,
  signsIn: anything,
  remembers: isClassState,
  stores: isClassEntry,
  announces: anything,
};
const ALL_RIGHTS: Rights = tableOf(Object.keys(COURSEWARE_RIGHTS), () => anything);

export const RIGHTS: Readonly<Record<Role, Rights>> = {
  client: ALL_RIGHTS,
  service: { ...ALL_RIGHTS, asks: oneOf('calling', 'failing', 'controlling', 'filing', 'acting') },
  room: { ...CLASSROOM_RIGHTS, asks: oneOf('calling', 'failing', 'controlling', 'filing') },
  courseware: COURSEWARE_RIGHTS,
  guest: { ...CLASSROOM_RIGHTS, asks: oneOf('calling', 'failing', 'controlling'), fetches: anything },
  failed: { asks: oneOf('failing') },
  stranger: { fetches: isPublicAddress },
};

type Sender = Pick<MessageEvent, 'frame' | 'page' | 'window'>;

/** Views that courseware has been in, has opened or has navigated. */
const coursewareViews = new WeakSet<Page>();

/**
 * Whether courseware has opened this view, or was shown in it before. What the view shows now has no more rights than
 * courseware, since courseware may have navigated it there.
 */
export const isCoursewareView = (page: Page): boolean => coursewareViews.has(page);

/** Whether the page is on the disk, where downloaded classrooms and courseware are. */
const isOnDisk = (address: string) => /^(file|qelliveprotocol):/i.test(address);
/**
 * Windows that have shown a stranger's page, or courseware of the local server. Such a page can navigate the window to any
 * package, so nothing that is shown there later counts as a classroom.
 */
const strayWindows = new WeakSet<Page>();

/** Notes what a window or view shows. */
export function noteShownAddress(page: Page, address: string): void {
  if (page.kind === 'view' && isFetchedPage(address)) coursewareViews.add(page);
  if (page.kind === 'window' && !isOnDisk(address) && roleOfFrame(address) !== 'guest')
    strayWindows.add(page);
}

/**
 * Notes the view of courseware that calls. Courseware can navigate its view to any page, with an address of its choice. So
 * whatever the view shows later has no more rights than courseware.
 */
export function noteCaller(sender: Sender): void {
  if (sender.page.kind === 'view' && roleOf(sender) === 'courseware') coursewareViews.add(sender.page);
}

/**
 * The sender's role. It depends on the addresses that the engine shows, and in which frame, never on what a page says.
 */
export function roleOf(sender: Sender | Page): Role {
  const { page, window } = 'page' in sender ? sender : { page: sender, window: sender.window };
  const { url, isMainFrame } = 'page' in sender ? sender.frame : { url: sender.url, isMainFrame: true };
  const isInCoursewareView = coursewareViews.has(page);
  if (isMainFrame && !isInCoursewareView) return roleOfMainFrame(url, page, window);
  // A page can reach into its frames, so its address counts for them, too.
  const role = roleOfFrame(url, isMainFrame ? url : page.url);
  return role === 'guest' && isInCoursewareView ? 'courseware' : role;
}

/** The role of a window's or view's own page. */
function roleOfMainFrame(url: string, page: Page, window: Window | null): Role {
  if (isClientPage(url)) return 'client';
  if (getTrustedOrigins().includes(originOf(url))) return 'service';
  if (url.startsWith('chrome-error:')) return 'failed';
  // What courseware has written itself is no classroom, wherever it is shown and whatever its query says.
  const plainUrl = url.replace(/[?#].*$/s, '');
  const isRoom = isOnDisk(url) && page === window?.page && !strayWindows.has(page);
  return isRoom && !isWritableLessonFile(plainUrl) ? 'room' : roleOfFrame(url);
}

/**
 * A frame's role, by its address and those of the pages around it. It is "guest" if all of them belong to the service or
 * ship with the client.
 */
export function roleOfFrame(...addresses: string[]): 'guest' | 'courseware' | 'stranger' {
  if (!addresses.every(isOwnPage)) return 'stranger';
  return addresses.some(isFetchedPage) ? 'courseware' : 'guest';
}

/** A refusal leaves one line: what was called, the page's role, the right, and the target. */
function isGranted(
  role: Role,
  right: keyof Rights,
  target: unknown,
  call: string,
  { frame }: Sender,
): boolean {
  if (RIGHTS[role][right]?.(target)) return true;
  IpcLog.error(`${call}: 不受信任的发送者，已忽略`, `${role} ${right} ${target}`, originOf(frame.url));
  return false;
}

/** Whether the page may make this call, for all that it names. */
export function mayCall(
  { action, targets = {} }: Pick<Channel, 'action' | 'targets'>,
  call: string,
  sender: Sender,
  args: readonly unknown[] = [],
): boolean {
  const role = roleOf(sender);
  return (
    isGranted(role, 'asks', action, call, sender) &&
    (Object.keys(targets) as Right[])
      .filter(right => RIGHTS[role][right] !== anything)
      .flatMap(right => targets[right]!(...args).map(target => [right, target] as const))
      .every(([right, target]) => !target || isGranted(role, right, target, call, sender))
  );
}

/** Whether the sender may change, cover and close the other page. */
export const mayReach = (sender: Sender, page: Page, call: string): boolean =>
  isGranted(roleOf(sender), 'reaches', roleOf(page), call, sender);

/** Which addresses get the student's cookies when the client requests them on behalf of the sender. */
export const cookieRuleFor = (sender: Sender): ((address: string) => boolean) =>
  RIGHTS[roleOf(sender)].signsIn ?? (() => false);

/**
 * Notes that a page has opened or navigated a view. `removeView` is called when an untrusted opener has gone: nobody
 * else would close what a question or a game has opened, and it would stay there for good.
 */
export function noteOpener(view: Page, opener: Sender | Page, removeView?: () => void): void {
  const role = roleOf(opener);
  if (role === 'courseware') coursewareViews.add(view);
  if (removeView && !RIGHTS[role].asks?.('acting'))
    ('page' in opener ? opener.page : opener).once('destroyed', removeView);
}
