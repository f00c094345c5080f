/** Where the service's hosts are. The build's `runtime.json` overrides any of them under "endpoints". */
export interface Endpoints {
  /** Requests for the paths in `src/network/rules/rule-sets.ts` come here even if they name another host. */
  mainApi: string;
  /** Request-domain rules and the alternative domains of the content network. */
  configuration: string;
  /** Takes crash dumps. */
  upload: string;
  /** Takes batches of reports. */
  logCollector: string;
  /** Storage tokens and records of uploaded log files. */
  logService: string;
  /** Has the settings that `VANTOR_KEY` names. */
  strategy: string;
  /** Looks up unsafe addresses; its twin serves developers. */
  tools: string;
  toolsTest: string;
  /** Takes the quality logs of classroom connections. */
  media: string;
  /** Host names of the class servers in the two data centres, for HTTP requests of a class that names no server. */
  longConnectionAli: string;
  longConnectionTx: string;
  /** Takes the signals that the in-house tests compare; its twin serves development builds. */
  testCollector: string;
  testCollectorDev: string;
  /** The outside service that collects crash dumps. */
  crashCollector: string;
  /** Takes performance points. */
  apm: string;
  /** Where objects of a bucket are stored; "{bucket}" and "{region}" are filled in. */
  storage: string;
  /** DNS over HTTPS. */
  dnsResolver: string;

  /** The service's three origins; the second is its main one. */
  core: readonly [string, string, string];
  /** Host name of the public web site. If `appHost` is this site, the home page comes from `mainApi` instead. */
  webSite: string;
  /** Domain of the test environment. */
  testDomain: string;
  /** HTTPS pages of these domains count as safe without a look-up at `tools`, and so do the service's own pages. */
  safeDomains: readonly string[];
  /**
   * Pages of these may start programs, and read, save and upload files; when absent, those of the home page's host and of
   * the main API.
   */
  trustedOrigins?: readonly string[];

  /** If none of these sites answers with a status below 400, the client starts as if there were no network. */
  reachability: readonly string[];
  /** Two public portals, then the service's own site: their clocks correct ours. */
  clocks: readonly string[];
  ntpServers: readonly string[];
  /** Host names that page calls ping: courseware, web site. */
  pingCourseware: string;
  pingWeb: string;
}

export const DEFAULT_ENDPOINTS: Endpoints = {
  mainApi: 'https://api.velmora.example',
  configuration: 'https://dremconf.velmora.example',
  upload: 'https://upload.velmora.example',
  logCollector: 'https://collect.velmora.example',
  logService: 'https://log.velmora.example',
  strategy: 'https://strategy.velmora.example',
  tools: 'https://tools.velmora.example',
  toolsTest: 'https://tools-test.velmora.example',
  media: 'https://media.velmora.example',
  longConnectionAli: 'class-ali.velmora.example',
  longConnectionTx: 'class-tx.velmora.example',
  testCollector: 'https://signals.velmora.example',
  testCollectorDev: 'https://signals-dev.velmora.example',
  crashCollector: 'https://crash.velmora.example',
  apm: 'https://apm.velmora.example',
  storage: 'https://{bucket}.{region}.storage.velmora.example',
  dnsResolver: 'https://doh.velmora.example/dns-query',

  core: ['https://velmora-class.example', 'https://velmora.example', 'https://velmora-school.example'],
  webSite: 'www.velmora.example',
  testDomain: 'velmora-test.example',
  safeDomains: [
    'velmora-class.example',
    'velmora.example',
    'velmora-school.example',
    'velmora-cdn.example',
    'velmora-test.example',
  ],

  reachability: [
    'http://www.velmora.example',
    'http://www.velmora-class.example',
    'http://www.velmora-school.example',
    'http://www.velmora-cdn.example',
    'http://help.velmora.example',
  ],
  clocks: [
    'https://portal-a.velmora.example',
    'https://portal-b.velmora.example',
    'https://www.velmora.example',
  ],
  ntpServers: [1, 2, 3, 4, 5, 6].map(number => `ntp${number}.velmora.example`),
  pingCourseware: 'cdn.velmora.example',
  pingWeb: 'www.velmora.example',
};

/** What the service's collectors and uploads ask for; "keys" in `runtime.json` overrides them. */
export interface AccessKeys {
  /** Log collector and metric log. */
  collector: string;
  /** Log collector, health reports. */
  healthCollector: string;
  /** Signs requests to the log service. */
  logSignature: string;
  /** Accompanies file uploads. */
  uploadFile: string;
  /** Seven characters with which the service encrypts the packages of AI models. */
  aiPackages: string;
  /** The public key for the signatures of updates. Without it, the client also runs unsigned ones. */
  updates: string;
}

export const DEFAULT_KEYS: AccessKeys = {
  collector: 'tamrexu',
  healthCollector: 'kor_waltzed',
  logSignature: '',
  uploadFile: '',
  aiPackages: '',
  updates: '',
};

/** Endpoints that all point to one server, such as the stand-in service. */
export function createEndpointsAt(origin: string): Endpoints {
  const { host, hostname } = new URL(origin);
  return {
    mainApi: origin,
    configuration: origin,
    upload: origin,
    logCollector: origin,
    logService: origin,
    strategy: origin,
    tools: origin,
    toolsTest: origin,
    media: origin,
    longConnectionAli: host,
    longConnectionTx: host,
    testCollector: origin,
    testCollectorDev: origin,
    crashCollector: origin,
    apm: origin,
    storage: `${origin}/{bucket}/{region}`,
    dnsResolver: `${origin}/dns-query`,
    core: [origin, origin, origin],
    webSite: host,
    testDomain: 'velmora-test.example',
    safeDomains: [hostname],
    reachability: [origin],
    clocks: [`${origin}/clock`],
    ntpServers: [host],
    pingCourseware: hostname,
    pingWeb: hostname,
  };
}
