/**
 * How the stand-in looks on the private internet of `scripts/private-internet.ts`: as a real service does, with all
 * hosts of the configuration that ships with the client, each over https and with a public IP address.
 */
import { spawnSync } from 'node:child_process';
import { appendFileSync } from 'node:fs';
import { DEFAULT_ENDPOINTS } from '../src/config/endpoints';
import type { ServiceAnswer, ServiceRequest } from './server';

/** The file in which the private internet looks up its hosts. */
const hostsFilePath = process.env.VELMORA_HOSTS_FILE;
export const hasPrivateInternet = hostsFilePath !== undefined;

export const CONTENT_HOST = 'files.velmora-cdn.example';

/** Films and courseware packages are on the content network. The main host redirects there. */
export const redirectToContentNetwork = ({ host, path, query }: ServiceRequest): ServiceAnswer | undefined =>
  host === 'main' && /^\/(package-files|films)\//.test(path)
    ? { status: 302, headers: { location: `https://${CONTENT_HOST}${path}?${query}` } }
    : undefined;

export const publicNameOf = (host: string): string => {
  if (host === 'main') return 'api.velmora.example';
  return host.includes('.') ? host : `${host}.velmora.example`;
};

let lastAddressByte = 1;

/** Gives one of the stand-in's hosts a public IP address, and returns that. */
export function assignAddress(host: string): string {
  lastAddressByte += 1;
  const address = `203.0.113.${lastAddressByte}`;
  // The main host plays all hosts that the client knows.
  const clientHosts = host === 'main' ? JSON.stringify(DEFAULT_ENDPOINTS).match(/\w[\w.-]*\.example/g)! : [];
  appendFileSync(hostsFilePath!, `${[address, publicNameOf(host), ...clientHosts].join(' ')}\n`);
  return address;
}

/** Gives the student's computer another address, as a new network does. The browser then drops its connections. */
export const changeAddress = () => spawnSync('ip', ['address', 'add', '192.0.2.1/24', 'dev', 'card']);

/**
 * Takes the addresses of a real service out of the client's configuration, so that the stand-in's hosts remain. Tests
 * also pass then when the client is configured for a release.
 */
export const withPublicHosts = ({ lorqUrl, endpoints, keys, ...otherSettings }: Record<string, unknown>) => ({
  ...otherSettings,
  appHost: `https://${DEFAULT_ENDPOINTS.webSite}`,
  // With a public key, the client would refuse the stand-in's updates, which aren't signed.
  keys: { ...(keys as object), updates: undefined },
});

type Headers = NonNullable<ServiceAnswer['headers']>;

/** What real hosts add: nobody else may frame their pages, and scripts can't read the session. */
export function addPublicHeaders(headers: Headers = {}): Headers {
  const cookies = [headers['set-cookie'] ?? []].flat().map(cookie => `${cookie}; Secure; HttpOnly`);
  return {
    ...headers,
    'x-frame-options': 'SAMEORIGIN',
    ...(cookies.length > 0 && { 'set-cookie': cookies }),
  };
}
