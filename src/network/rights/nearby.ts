/** Which addresses strangers' pages and courseware may request. */
import { runtimeConfig } from '../../config';
import { isNearby, resolvesNearby } from '../../shell/network/nearby-hosts';
import { HttpServer } from '../http-server';
import { isOnlinePage, isServiceAddress } from './service-pages';

/** A bare path leads to the service. */
function toAbsoluteAddress(address: unknown): string {
  const { appHost } = runtimeConfig;
  return URL.canParse(String(address), appHost) ? new URL(String(address), appHost).href : '';
}
const isNearbyStranger = (address: string) =>
  /^https?:/.test(address) && isNearby(address) && !isOnlinePage(address);

/**
 * Whether this is plain http to a stranger's host: no certificate proves its name, which may resolve to any computer.
 */
export const isUnverifiedHost = (address: string): boolean =>
  /^http:/i.test(address) && !isNearby(address) && !isServiceAddress(address);

/**
 * Rejects when the host's name resolves to this computer or to one around it. For requests that the main process
 * makes in the place of a page, which may be a stranger's.
 */
export async function refuseLocalNetwork(address: string): Promise<void> {
  if (isUnverifiedHost(address) && (await resolvesNearby(address)))
    throw new Error(
      `net::ERR_BLOCKED_BY_CLIENT: ${new URL(address).host} leads to this computer or around it`,
    );
}

/** Whether any page may request this address. `preloadcached` holds copies of the service's public modules. */
export const isPublicAddress = (address: unknown): boolean =>
  /^(https?|preloadcached):/.test(toAbsoluteAddress(address)) &&
  !isNearbyStranger(toAbsoluteAddress(address));

/**
 * Whether courseware may request this address. On this computer and around it that is the client's own server alone,
 * which serves what was fetched for lessons.
 */
export const isAllowedForCourseware = (address: unknown): boolean =>
  !isNearbyStranger(toAbsoluteAddress(address)) || HttpServer.serves(new URL(toAbsoluteAddress(address)));
