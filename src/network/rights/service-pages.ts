/** Whose an address is: the client's, what it has fetched, the service's, or a stranger's. */
import { fileURLToPath } from 'node:url';
import { createSiteCheck, siteOf } from '../../base/http/service-sites';
import { apis, CORE_DOMAIN, endpoints, RENDER_PATH, runtimeConfig, STATIC_PATH } from '../../config';
import { HttpServer } from '../http-server';
import { isWithin } from '../local-files';
import { ruleStore } from '../rules/double-cloud-core';
import { type CloudRuleSet, rulesIn } from '../rules/rule-sets';

/** "blob:" stands for a document that a page has made itself, which counts as that page. */
const LOCAL_PAGE = /^(blob:)?(vedozeroz|qelliveprotocol|brask|file):/i;

/** Pages of the service get downloaded courseware from the local server. */
const isFromLocalServer = (url: string): boolean => URL.canParse(url) && HttpServer.serves(new URL(url));
const isLocalPage = (url: string): boolean =>
  LOCAL_PAGE.test(url) || isFromLocalServer(url.replace(/^blob:/, ''));

/** Pages that ship with the client. */
export const isClientPage = (url: string): boolean => /^vedozeroz:/i.test(url) || isShippedFile(url);

/** Pages that the client has fetched for lessons. */
export const isFetchedPage = (url: string): boolean =>
  isLocalPage(url) && !isClientPage(url.replace(/^blob:/, ''));

function isShippedFile(url: string): boolean {
  if (!/^file:/i.test(url)) return false;
  try {
    const path = fileURLToPath(url.replace(/[?#].*$/s, ''));
    return [STATIC_PATH, RENDER_PATH].some(folder => isWithin(folder, path));
  } catch {
    return false;
  }
}

const SERVICE_ORIGINS = [runtimeConfig.appHost, apis.DREM, ...CORE_DOMAIN];
/** The service's sites, and the hosts to which its request rules move pages. */
export const getServiceDomains = (): string[] => [
  ...new Set([
    ...SERVICE_ORIGINS.map(siteOf),
    ...[...readRuleHosts()].map(host => new URL(`https://${host}`).hostname),
  ]),
];
const isServiceSite = createSiteCheck(SERVICE_ORIGINS);

/** The service's sites and the hosts that its request rules name: the student's cookies are for these. */
export function isServiceAddress(url: string): boolean {
  return isServiceSite(url) || (URL.canParse(url) && readRuleHosts().has(new URL(url).host));
}

/** Anybody in the same network can answer in the name of a plain http host. */
const NEEDS_HTTPS = runtimeConfig.appHost.startsWith('https:');

/** Pages that come from the service's hosts. */
export const isOnlinePage = (url: string): boolean =>
  isServiceAddress(url) && (!NEEDS_HTTPS || url.startsWith('https:'));

/** The service's pages, those that ship with the client, and those that it has fetched. */
export function isOwnPage(address: string): boolean {
  const url = address.replace(/^blob:/, '');
  return isLocalPage(url) || isOnlinePage(url);
}

/** The origin of an address; "" for pages that have none ("null"), because two such pages don't belong together. */
export const originOf = (address: string): string =>
  URL.canParse(address) ? new URL(address).origin.replace(/^null$/, '') : '';

let trustedCache = {
  ruleHosts: new Set<string>(),
  configuredOrigins: endpoints.trustedOrigins,
  origins: [] as string[],
};

/**
 * Pages of these origins may act on the student's machine: start programs, read and write files. The list is read at
 * each call of each page, so it is made anew only when the request rules have changed.
 */
export function getTrustedOrigins(): readonly string[] {
  const ruleHosts = readRuleHosts();
  const configuredOrigins = endpoints.trustedOrigins;
  if (trustedCache.ruleHosts !== ruleHosts || trustedCache.configuredOrigins !== configuredOrigins) {
    const { protocol } = new URL(runtimeConfig.appHost);
    const addresses = [
      ...(configuredOrigins ?? [runtimeConfig.appHost, apis.DREM]),
      ...[...ruleHosts].map(host => `${protocol}//${host}`),
    ];
    trustedCache = {
      ruleHosts,
      configuredOrigins,
      origins: [...new Set(addresses.map(originOf))].filter(Boolean),
    };
  }
  return trustedCache.origins;
}

let ruleHostCache = { text: '', hosts: new Set<string>() };

/** The hosts in the request rules, which move pages there when their own host is in trouble. */
function readRuleHosts(): Set<string> {
  const text = ruleStore.read() ?? '';
  if (text !== ruleHostCache.text) ruleHostCache = { text, hosts: parseHosts(text) };
  return ruleHostCache.hosts;
}

function parseHosts(text: string): Set<string> {
  try {
    return new Set(rulesIn(JSON.parse(text) as CloudRuleSet[]).map(({ domain }) => domain));
  } catch {
    return new Set();
  }
}
