/** Tells pages of the service and of the client itself from all others: views may show any page of the web. */
import { serviceSites } from '../base/http/service-sites';
import { apis, CORE_DOMAIN, runtimeConfig } from '../config';
import { ruleStore } from './rules/double-cloud-core';
import { type CloudRuleSet, rulesIn } from './rules/rule-sets';

/** The client's pages, local files, and the engine's page for a load that failed. */
const OWN_PAGE = /^(vedozeroz|qelliveprotocol|file|chrome-error):/i;

export const isOwnPage = (url: string): boolean => OWN_PAGE.test(url);

/** Pages of the service come from its sites and from the hosts that its request rules name. */
export function isServicePage(address: string): boolean {
  // What a page has put together itself counts as the page.
  const url = address.replace(/^blob:/, '');
  isServiceSite ??= serviceSites([runtimeConfig.appHost, apis.DREM, ...CORE_DOMAIN]);
  return isOwnPage(url) || isServiceSite(url) || (URL.canParse(url) && ruleHosts().has(new URL(url).host));
}

let isServiceSite: ((address: string) => boolean) | undefined;
let parsed = { text: '', hosts: new Set<string>() };

/** The request rules move pages to these when their own host is in trouble. */
export function ruleHosts(): Set<string> {
  const text = ruleStore.read() ?? '';
  if (text !== parsed.text) parsed = { text, hosts: readHosts(text) };
  return parsed.hosts;
}

function readHosts(text: string): Set<string> {
  try {
    return new Set(rulesIn(JSON.parse(text) as CloudRuleSet[]).map(({ domain }) => domain));
  } catch {
    return new Set();
  }
}
