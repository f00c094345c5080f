/** Redirects that the client follows by itself: those of its own requests, and those of downloads. */
import { isNearby, lookUpWithSystem, resolvesNearby } from './nearby-hosts';

const REDIRECT_STATUSES = [301, 302, 303, 307, 308];

/** Where an answer sends the request on to; nothing if it is the last answer, or leads to no web address. */
export function redirectOf(
  status: number,
  location: string | null | undefined,
  from: string | URL,
): URL | undefined {
  if (!REDIRECT_STATUSES.includes(status) || !location) return undefined;
  // Some servers don't escape Chinese names. Here each character is one byte of the name.
  const escapedLocation = location.replace(/[\x80-\xff]/g, byte => `%${byte.charCodeAt(0).toString(16)}`);
  const target = URL.canParse(escapedLocation, from) ? new URL(escapedLocation, from) : undefined;
  return target && /^https?:$/.test(target.protocol) ? target : undefined;
}

/**
 * Whether a redirect leads from a remote host to this computer or its private network, by the IP address or by a name
 * that resolves to one. Over https a program there would need a certificate for that name.
 */
export async function redirectsNearby(from: string, to: string): Promise<boolean> {
  if (isNearby(from)) return false;
  const needsLookup = to.startsWith('http:') && !isNearby(to);
  return needsLookup
    ? (await resolvesNearby(to, lookUpWithSystem)) && !(await resolvesNearby(from, lookUpWithSystem))
    : isNearby(to);
}
