import type { Protocol } from 'devtools-protocol';
import { Cookie as CookieLine, defaultPath, domainMatch, getPublicSuffix, pathMatch } from 'tough-cookie';
import type { Cookie } from '../types';

/**
 * A cookie line of the service as the engine has to store it. Views are frames of the shell's own pages, so only
 * cookies that may be used across sites reach the service again. `sentAt` is the "Date" header of the answer.
 */
export function parseCookieLine(
  line: string,
  url: string,
  isOwnHost = false,
  sentAt?: string,
): Protocol.Network.CookieParam | null {
  const cookie = CookieLine.parse(line, { loose: true });
  if (!cookie) return null;
  // The engine stores a cookie for any domain that it is given, so a stranger's host could replace the student's
  // session. Hosts of the service may set cookies for each other.
  if (cookie.domain && !isOwnHost && !mayNameDomain(new URL(url).hostname, cookie.domain)) return null;
  return {
    name: cookie.key,
    value: cookie.value,
    url,
    ...(cookie.domain && { domain: `.${cookie.domain}` }),
    path: cookie.path ?? defaultPath(new URL(url).pathname),
    httpOnly: cookie.httpOnly,
    ...expiryOf(cookie, sentAt),
    ...crossSiteAttributesOf(url),
  };
}

/** A host may set cookies for itself and for its parent domains, but not for a public suffix such as "com". */
const mayNameDomain = (host: string, domain: string): boolean =>
  host === domain ||
  // `domainMatch` throws for what can't be a host, such as a Chinese name whose bytes were read as Latin letters.
  (URL.canParse(`http://${domain}`) &&
    domainMatch(host, domain) === true &&
    Boolean(getPublicSuffix(domain, SUFFIX_OPTIONS)));
const SUFFIX_OPTIONS = { allowSpecialUseDomain: true, ignoreError: true };

/**
 * The attributes with which a cookie is sent from frames. Insecure addresses can't have secure cookies; there a
 * cookie without "SameSite" is sent from frames as well.
 */
function crossSiteAttributesOf(url: string): { sameSite?: 'None'; secure: boolean } {
  return takesSecureCookies(new URL(url)) ? { sameSite: 'None', secure: true } : { secure: false };
}

/** The engine also accepts secure cookies of this computer over http. */
const takesSecureCookies = ({ protocol, hostname }: URL) =>
  protocol === 'https:' || /(^|\.)localhost$|^127\./.test(hostname);

/** The engine deletes a cookie whose time has passed. */
export const PAST_DATE = 1;

/**
 * The expiry date of a cookie, corrected by the difference between the server's clock and ours, as browsers do it. On a
 * computer whose clock is weeks ahead, the student's session would otherwise be over at once.
 */
function expiryOf(cookie: CookieLine, sentAt = ''): { expires?: number } {
  const expiryMs = cookie.expiryTime();
  if (expiryMs === undefined || expiryMs === Number.POSITIVE_INFINITY) return {};
  const clockAheadMs = cookie.maxAge === null ? Date.now() - Date.parse(sentAt) : 0;
  return { expires: Math.max(PAST_DATE, (expiryMs + (clockAheadMs || 0)) / 1000) };
}

/** Whether a cookie line deletes its cookie. `sentAt` is the "Date" header of the answer. */
export function endsCookie(line: string, url: string, sentAt?: string): boolean {
  const { expires = Number.POSITIVE_INFINITY } = parseCookieLine(line, url, true, sentAt) ?? {};
  return expires * 1000 <= Date.now();
}

const SAME_SITE_FROM_ENGINE = { None: 'no_restriction', Lax: 'lax', Strict: 'strict' } as const;

/** Reads a cookie of the engine's store. */
export function fromEngineCookie(cookie: Protocol.Network.Cookie): Cookie {
  const { name, value, domain, path, secure, httpOnly, expires } = cookie;
  const sameSite =
    SAME_SITE_FROM_ENGINE[cookie.sameSite as keyof typeof SAME_SITE_FROM_ENGINE] ?? 'unspecified';
  return {
    name,
    value,
    domain,
    path,
    secure,
    httpOnly,
    sameSite,
    ...(expires > 0 && { expirationDate: expires }),
  };
}

const SAME_SITE_TO_ENGINE = {
  no_restriction: 'None',
  lax: 'Lax',
  strict: 'Strict',
  unspecified: undefined,
} as const;

/**
 * As in a "Set-Cookie" line, a cookie with a domain is sent to all hosts below it, and one without a domain to its
 * own host alone.
 */
export function toEngineCookie({
  expirationDate,
  sameSite,
  domain,
  ...cookie
}: Cookie & { url: string }): Protocol.Network.CookieParam {
  return {
    ...cookie,
    ...(domain && { domain: `.${domain.replace(/^\./, '')}` }),
    ...(sameSite && { sameSite: SAME_SITE_TO_ENGINE[sameSite] }),
    ...(expirationDate !== undefined && { expires: Math.max(PAST_DATE, expirationDate) }),
  };
}

/** Whether a request to the address carries the cookie. */
export function isSentTo(cookie: Cookie, url: string): boolean {
  const parsedUrl = new URL(url);
  const { hostname, pathname } = parsedUrl;
  const domain = cookie.domain ?? '';
  const isForHost = domain.startsWith('.')
    ? domainMatch(hostname, domain.slice(1)) === true
    : hostname === domain;
  return (
    isForHost && pathMatch(pathname, cookie.path ?? '/') && (!cookie.secure || takesSecureCookies(parsedUrl))
  );
}

/** A filter's domain names itself and everything below it. */
export function isInDomain(cookie: Cookie, domain: string): boolean {
  return domainMatch((cookie.domain ?? '').replace(/^\./, ''), domain.replace(/^\./, '')) === true;
}
