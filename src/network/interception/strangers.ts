/**
 * The engine's own guard against strangers' pages is off, since the service's pages reach across origins. What such a
 * page must not have is kept from it here: the student's cookies, the client's own files, and whatever answers on this
 * computer and around it.
 */
import type { RequestDetails } from '../../shell/types';
import { qelliveprotocol } from '../../vocabulary';
import { isServiceAddress, isServicePage } from '../service-pages';

type Asked = Pick<RequestDetails, 'url' | 'method' | 'resourceType' | 'page' | 'frame'>;

/** A frame that shows nothing yet, or what the page around it has written into it. */
const isEmpty = (url: string) => url === '' || url.startsWith('about:');
const isStranger = (url: string) => !isEmpty(url) && !isServicePage(url);

/** Addresses that anybody may ask for. `preloadcached` holds copies of the service's public modules. */
const PUBLIC = /^(https?|preloadcached):/i;

/** Programs on this machine and devices around it trust whoever reaches them. */
const NEARBY =
  /^https?:\/\/(([^/]*\.)?localhost\b|0\.|127\.|10\.|192\.168\.|169\.254\.|172\.(1[6-9]|2\d|3[01])\.|\[)[^/]*/i;

/** Whether a page of a stranger asks for something that is not for strangers. */
export function isForbidden(request: Asked): boolean {
  const { url, page, frame } = request;
  if (!frame || (PUBLIC.test(url) && !asksNearby(url, frame.url))) return false;
  // This scheme reads every file of the disk, and a page from there is taken for one that the client has fetched.
  const pages = url.startsWith(`${qelliveprotocol}:`) ? [frame.url, ...frame.around] : pagesBehind(request);
  // Only the client itself loads something into an empty page; a worker always has an address.
  return pages.every(isEmpty) ? page === null : pages.some(isStranger);
}

function asksNearby(url: string, asker: string): boolean {
  const [origin] = NEARBY.exec(url) ?? [];
  return origin !== undefined && !isServicePage(url) && !asker.startsWith(`${origin}/`);
}

/** The engine adds its cookies unless there is a line of them, be it an empty one. */
export function withoutCookies(request: Asked, headers: Record<string, string>): Record<string, string> {
  const isForService = isServiceAddress(request.url);
  return isForService && pagesBehind(request).some(isStranger) ? { ...headers, Cookie: '' } : headers;
}

/** Those that can see the answer or have asked for its effect. A link leads away from the page that it stands in. */
function pagesBehind({ method, resourceType, frame }: Asked): readonly string[] {
  if (!frame) return [];
  const isLink = (resourceType === 'mainFrame' || resourceType === 'subFrame') && method === 'GET';
  return isLink ? frame.around : [frame.url, ...frame.around];
}
