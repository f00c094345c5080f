/** Where a page of a classroom runs. */

// Builders other than Vite define no `env`.
const {
  VITE_SERVICE_DOMAINS = 'velmora.example orvane.example pirna.example',
  VITE_TEST_DOMAINS = 'velmora.test orvane.test',
} = import.meta.env ?? {};
const readDomains = (text: string): readonly string[] => text.match(/[^\s,]+/g) ?? [];

/** The service's own domains. A page from elsewhere is served by the client. */
export const productionDomains = readDomains(VITE_SERVICE_DOMAINS);
export const testDomains = readDomains(VITE_TEST_DOMAINS);

const CLIENT_TOKEN = 'V_elmora_vc';

const isHostIn = (domains: readonly string[]) => domains.some(domain => location.host.includes(domain));

export const RoomEnv = {
  isLocal: (): boolean => !isHostIn([...productionDomains, ...testDomains]),
  isClientLocal: (): boolean => RoomEnv.isLocal() && navigator.userAgent.includes(CLIENT_TOKEN),
  isTestEnv: (): boolean => isHostIn(testDomains),
  /** Compares with `parent`, not with `top`: the client's views are frames too, but the shell hides their `parent`. */
  isIframe: (): boolean => window !== window.parent,
};

/** Pages of the service's own sites lie in a folder; those of the client don't. */
function isPage(name: string): boolean {
  const folder = RoomEnv.isClientLocal() ? '/' : 'mix-room-live/';
  return location.pathname.includes(`${folder}${name}`);
}
/** The classroom itself, which serves the other pages of its window. */
export const isRoomPage = () => isPage('room');
/** The way into the classroom. */
export const isEnterPage = () => isPage('enter');
