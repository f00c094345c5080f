import { lookup } from 'node:dns/promises';

/** How the names of this computer and of devices around it begin. Programs there trust whoever reaches them. */
export const NEARBY_HOSTS: readonly string[] = [
  'localhost',
  '[',
  ...['0.', '10.', '127.', '169.254.', '192.168.'],
  ...Array.from({ length: 16 }, (_, at) => `172.${16 + at}.`),
];

/** Takes the address of a web server as browsers write it. */
export function isNearby(address: string | URL): boolean {
  const { hostname } = new URL(address);
  return /\.localhost\.?$/.test(hostname) || NEARBY_HOSTS.some(name => hostname.startsWith(name));
}

/** Whether the host's name leads to this computer or to one around it: its owner can let it lead anywhere. */
export async function leadsNearby(address: string | URL): Promise<boolean> {
  const found = await lookup(new URL(address).hostname, { all: true }).catch(() => []);
  return found.some(({ address: ip, family }) =>
    family === 6 ? /^(::|f)/i.test(ip) : isNearby(`http://${ip}`),
  );
}
