/**
 * The service's pages show local pictures, read canvases and call many hosts, so the engine's own guard against strangers'
 * pages is off. What such a page must not have is kept from it here: the student's cookies, the client's own files, and
 * whatever answers on this computer and around it. Some things only the service can do: check `Origin`, since the
 * engine no longer asks the client about what is on its way while a frame is taken away; and ignore a sign-out without a
 * cookie.
 */
import type { RequestDetails } from '../../shell/types';
import { qelliveprotocol } from '../../vocabulary';
import { isFarAway, isOpenName } from '../nearby';
import { RIGHTS, whoseFrame } from '../rights';
import { isServiceAddress, originOf } from '../service-pages';

type Asked = Pick<RequestDetails, 'url' | 'method' | 'resourceType' | 'page' | 'frame'>;

/** A frame that shows nothing yet, or what the page around it has written into it. */
const isShown = (url: string) => url !== '' && !url.startsWith('about:');

/** Whether all pages that have a hand in the request may ask there. */
export function mayFetch(request: Asked): boolean {
  const { url, page, frame } = request;
  const isOwnServer = originOf(url) !== '' && originOf(url) === originOf(frame?.url ?? '');
  if (!frame || isFarAway(url) || isOwnServer) return true;
  // A page of this scheme is taken for one that the client has fetched: a stranger may not even lead to it.
  const isOfContainers = url.startsWith(`${qelliveprotocol}:`);
  const pages = isOfContainers ? [frame.url, ...frame.around].filter(isShown) : pagesBehind(request);
  // Only the client itself loads something into an empty page; a worker always has an address.
  if (pages.length === 0) return page !== null;
  return Boolean(RIGHTS[whoseFrame(...pages)].fetches?.(url));
}

/**
 * Whether the host's name has to be looked up, since it may lead to a program nearby. Only plain http needs that: over
 * https the program would need the name's certificate.
 */
export const isForAfar = (request: Asked): boolean =>
  request.frame !== null && isOpenName(request.url) && whoseFrame(...pagesBehind(request)) !== 'guest';

/** The engine adds its cookies unless there is a line of them, be it an empty one. */
export function withoutCookies(request: Asked, headers: Record<string, string>): Record<string, string> {
  const isOfStranger = isServiceAddress(request.url) && whoseFrame(...pagesBehind(request)) === 'stranger';
  return isOfStranger ? { ...headers, Cookie: '' } : headers;
}

/** The pages that see the answer or have asked for its effect. A link leads away from the page that it stands in. */
function pagesBehind({ method, resourceType, frame }: Asked): readonly string[] {
  if (!frame) return [];
  const isLink = (resourceType === 'mainFrame' || resourceType === 'subFrame') && method === 'GET';
  return (isLink ? frame.around : [frame.url, ...frame.around]).filter(isShown);
}
