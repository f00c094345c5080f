/** Plays the services that steer the client: switches, strategy, request-domain rules, unsafe addresses. */
import type { Peer } from '../server';

interface RuleSet {
  cfg: { domain: string; patterns: string[] }[];
}

/** What the services answer; a changed value is in the next answer. */
export const settings = {
  /** By name; a switch that is not here does not apply to anyone. */
  switches: {
    PC_BW_MANAGER: 1,
    pc_action_switch: 1,
    PC_CDN_RETRY: 1,
    pc_lorq_switch: 1,
    PC_ZOZODAD_OPTIMIZE: 1,
  } as Record<string, unknown>,
  strategy: {
    pcStudentGlobalConfig: {
      zorudurez: { lorq: { open: true, modules: [], uid: [] }, nsock: { uid: [] } },
    },
    ClassProgressPerformance: { hit: 1, list: [] },
  } as Record<string, unknown>,
  beforeClassRules: { cfg: [] } as RuleSet,
  courseRules: { cfg: [] } as RuleSet,
  unsafe: { hosts: [] as string[] },
  /** Milliseconds that each answer takes. */
  pace: { delay: 0 },
};

const createAnswer = (data: unknown) => ({
  delay: settings.pace.delay,
  body: { errNo: 0, errMsg: '', data },
});

export const peer: Peer = {
  name: 'settings',
  routes: [
    {
      method: 'POST',
      path: '/oskalui/switch/match',
      async answer(request) {
        const names: string[] = JSON.parse(String((await request.form()).switchKeys));
        return createAnswer(Object.fromEntries(names.map(name => [name, matchOf(name)])));
      },
    },
    {
      method: 'POST',
      path: '/vantor/object/get',
      async answer(request) {
        const value = settings.strategy[String((await request.form()).key)];
        return createAnswer(value === undefined ? {} : { val: JSON.stringify(value) });
      },
    },
    {
      method: 'POST',
      path: '/dremconf/cloud/frontreqctrl',
      answer: () => createAnswer(settings.beforeClassRules),
    },
    { method: 'POST', path: '/dremconf/cloud/reqctrl', answer: () => createAnswer(settings.courseRules) },
    {
      method: 'GET',
      path: '/dnskeeper/query',
      answer({ query }) {
        const { hostname } = new URL(query.get('requesturl') ?? '');
        return createAnswer({ block: settings.unsafe.hosts.includes(hostname) });
      },
    },
  ],
  /** `{"switches": {"pc_lorq_switch": 0}}` changes that one switch. */
  control(change) {
    for (const [name, values] of Object.entries(change)) {
      Object.assign(settings[name as keyof typeof settings], values);
    }
  },
};

function matchOf(name: string) {
  if (!Object.hasOwn(settings.switches, name)) return { match: 0, val: '' };
  return { match: 1, val: JSON.stringify(settings.switches[name]) };
}
