/**
 * Limits what strangers' pages can request. The engine's own protection against them is off, because the service's
 * pages show local pictures, read canvases and call many hosts. So strangers' pages are kept here from the student's
 * cookies, the client's own files, and whatever answers on this computer and around it.
 *
 * Two things only the service can do: it has to ignore a sign-out without a cookie, and must not begin a session just
 * because a request has none. The engine stores each new session over the student's, since an answer may also sign him in.
 */
import { siteOf } from '../../base/http/service-sites';
import { pageUrlsOf, showsPage } from '../../shell/network/frame-pages';
import type { RequestDetails } from '../../shell/types';
import { isCoursewareView, RIGHTS, roleOf, roleOfFrame } from '../rights';
import { isAllowedForCourseware, isPublicAddress, isUnverifiedHost } from '../rights/nearby';
import { isClientPage, isFetchedPage, isServiceAddress, originOf } from '../rights/service-pages';
import { isDocumentRequest } from './request-kinds';

type PageRequest = Pick<
  RequestDetails,
  'url' | 'method' | 'resourceType' | 'page' | 'frame' | 'isOfWorkerOrLeftPage'
>;

/** Whether all pages that have a hand in the request may ask there. */
export function mayFetch(request: PageRequest): boolean {
  const { url, page, frame } = request;
  // Courseware can take pictures of its views, and can have a dialog of the client show any picture. So both may
  // request only what courseware may.
  if ((isForCoursewareView(request) || isClientPage(frame?.url ?? '')) && !isAllowedForCourseware(url))
    return false;
  // The engine doesn't report where a worker's connection goes, and the name may resolve to a program nearby after it was
  // looked up.
  if (
    request.isOfWorkerOrLeftPage &&
    isUnverifiedHost(url) &&
    roleOfFrame(...pagesBehind(request)) === 'stranger'
  )
    return false;
  // A page may use its own server, even on this computer. An empty frame may use that of the page around it.
  const requestingUrls = [frame?.url ?? '', ...pagesBehind(request).slice(0, 1)];
  const isOwnServer =
    originOf(url) !== '' && requestingUrls.some(pageUrl => originOf(pageUrl) === originOf(url));
  if (!frame || isPublicAddress(url) || isOwnServer) return true;
  // Courseware has rights of its own, so a stranger's page may not even navigate there.
  const isCourseware = isFetchedPage(url) && !url.startsWith('file:');
  const pages = isCourseware ? pageUrlsOf(frame) : pagesBehind(request);
  // Only the client itself loads something into an empty page; a worker always has an address.
  if (pages.length === 0) return page !== null;
  return Boolean(RIGHTS[roleOfFrame(...pages)].fetches?.(url));
}

/** Whether the request loads the page of a view that courseware has opened or was shown in. */
const isForCoursewareView = ({ page, resourceType }: PageRequest): boolean =>
  page !== null && resourceType === 'mainFrame' && isCoursewareView(page);

/**
 * Whether the host's name has to be looked up, since it may lead to a program nearby. Only plain http needs that: over
 * https the program would need the name's certificate.
 */
export const needsLookUp = (request: PageRequest): boolean =>
  request.frame !== null &&
  isUnverifiedHost(request.url) &&
  (isForCoursewareView(request) || roleOfFrame(...pagesBehind(request)) !== 'guest');

/** Whether a stranger's page makes this request to the service, or to the site of another stranger. */
export const isSentWithoutCookies = (request: PageRequest): boolean =>
  isServiceAddress(request.url)
    ? roleOfFrame(...pagesBehind(request)) === 'stranger'
    : isBetweenStrangers(request);

/**
 * Gives such requests an empty "Cookie" header. The engine adds the student's cookies only where there is no such header.
 */
export const withoutCookies = (
  request: PageRequest,
  headers: Record<string, string>,
): Record<string, string> => (isSentWithoutCookies(request) ? { ...headers, Cookie: '' } : headers);

/**
 * Whether a stranger's page or courseware asks another stranger's site, where the student may be signed in as well.
 * Without web security it could read any answer. A page that it shows in a frame is out of its reach, and keeps its
 * cookies.
 */
function isBetweenStrangers({ url, resourceType, page, frame }: PageRequest): boolean {
  if (!frame || isDocumentRequest(resourceType)) return false;
  const [requestingUrl] = pageUrlsOf(frame);
  if (requestingUrl === undefined || siteOf(requestingUrl.replace(/^blob:/, '')) === siteOf(url))
    return false;
  const role = roleOfFrame(requestingUrl);
  // A classroom that the client has fetched lies on the disk, too.
  const isRoom = role === 'courseware' && frame.isMainFrame && page !== null && roleOf(page) === 'room';
  return role !== 'guest' && !isRoom;
}

/**
 * Whether a page of the service needs this part of itself. A stranger's server can make its own answers fail in any way
 * that it likes.
 */
export function isPartOfService({ url, resourceType, frame }: PageRequest): boolean {
  const pages = isDocumentRequest(resourceType) ? [url] : pageUrlsOf(frame);
  return roleOfFrame(...pages) === 'guest';
}

/**
 * The pages that can read the answer, or want what the request causes. A link leads away from its own page, which
 * therefore doesn't count.
 */
function pagesBehind({ method, resourceType, frame }: PageRequest): readonly string[] {
  if (!frame) return [];
  const isLink = isDocumentRequest(resourceType) && method === 'GET';
  return isLink ? frame.otherUrls.filter(showsPage) : pageUrlsOf(frame);
}
