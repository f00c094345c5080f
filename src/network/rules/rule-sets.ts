/** Which host serves a path: ordered sets of rules, the first pattern that fits decides. */
import { DoubleCloudLog } from '../../base/log/logger';
import { isArray, isString } from '../../base/tools/type-guards';
import { apis } from '../../config';

export interface CloudRule {
  /** Host name, with its port if any. */
  domain: string;
  /** Beginnings of paths, "/liveui/". */
  patterns?: string[];
}

export interface CloudRuleSet {
  cfg?: CloudRule[];
}

/** The client's own rules. They hold until the service's rules have arrived, and stay behind those as the last ones. */
export function getLocalRules(): CloudRuleSet {
  const mainHost = new URL(apis.DREM).host;
  return {
    cfg: [
      { domain: mainHost, patterns: ['/frontcourse/', '/liveme/', '/oskalui/', '/liveui/'] },
      { domain: mainHost, patterns: ['/stucenter/', '/discovery/', '/goods/', '/homepage/'] },
    ],
  };
}

/** The service's rules in force: those of the class that the student is in, and those from before class. */
export interface ServiceRules {
  course?: CloudRuleSet;
  front?: CloudRuleSet;
}

/**
 * The list as it is stored and as pages read it. The client's own rules are always the last set. If there are rules of a
 * class, but those from before class never came, an empty set takes their place.
 */
export function toRuleSetList({ course, front = course && { cfg: [] } }: ServiceRules): CloudRuleSet[] {
  return [course, front, getLocalRules()].filter(set => set !== undefined);
}

/** The service's rules in a list that `toRuleSetList` has made. */
export function serviceRulesIn(list: readonly CloudRuleSet[]): ServiceRules {
  const [, front, course] = list.toReversed();
  return { course, front };
}

/**
 * All valid rules of the sets. An invalid one would send pages to a host called "undefined", or keep all others from
 * being applied.
 */
export function rulesIn(list: readonly CloudRuleSet[]): CloudRule[] {
  return list.flatMap(set => (Array.isArray(set?.cfg) ? set.cfg : [])).filter(isRule);
}

function isRule(rule: Partial<CloudRule> | null): boolean {
  const { domain, patterns = [] } = rule ?? {};
  return (
    isString(domain) && URL.canParse(`https://${domain}`) && isArray(patterns) && patterns.every(isString)
  );
}

/** An address in the form that the patterns expect: doubled slashes in a web address's path become single ones. */
export function checkHost(url: string): string {
  if (!url) {
    DoubleCloudLog.error('checkHost - url is empty');
    throw new Error('url is empty');
  }
  const { protocol, origin, pathname, search, hash, href } = new URL(url);
  if (protocol !== 'http:' && protocol !== 'https:') return href;
  const rebuiltUrl = origin + pathname.replaceAll('//', '/') + search + hash;
  if (pathname.includes('//')) DoubleCloudLog.debug(`checkHost - 过滤 pathname 中的双斜杠 - ${rebuiltUrl}`);
  return rebuiltUrl;
}

/** Scheme, path, query and fragment stay. */
export function replaceDomain(url: string, domain: string): string {
  return url.replace(/^([^/]+:\/\/)[^/?#]*/, (_, start: string) => start + domain).trim();
}

/** The address on the host that the rules name, or nothing when none fits. */
export function applyRules(rules: readonly CloudRule[], url: string): string | undefined {
  const address = checkHost(url);
  const path = address.replace(/^[^/]*\/\/[^/]*/, '');
  // An empty pattern comes from an empty field of a form. It would move all calls of pages, also those to other sites.
  const rule = rules.find(({ patterns }) =>
    patterns?.some(pattern => pattern !== '' && path.startsWith(pattern)),
  );
  return rule && replaceDomain(address, rule.domain);
}
