/**
 * Views may show any page of the web, and each has a host object. What acts on the student's machine is therefore done
 * only for the main frame of pages that belong to the service or to the client itself.
 */
import { IpcLog } from '../../base/logger';
import { serviceSites } from '../../base/service-sites';
import { apis, CORE_DOMAIN, endpoints, runtimeConfig } from '../../config';
import { ruleStore } from '../../network/rules/double-cloud-core';
import { type CloudRuleSet, rulesIn } from '../../network/rules/rule-sets';
import type { MessageEvent } from '../../shell/types';

/** The client's pages, local files, and the engine's page for a load that failed. */
const OWN_PAGE = /^(vedozeroz|file|chrome-error):/i;

/** Pages without an address of their own have no origin either ("null"), and one such is not like another. */
const originOf = (address: string) =>
  URL.canParse(address) ? new URL(address).origin.replace(/^null$/, '') : '';

/** May start programs and use the isolated host object. */
export function isTrusted({ frame }: Pick<MessageEvent, 'frame'>): boolean {
  if (!frame.isMainFrame) return false;
  const origin = originOf(frame.url);
  const trusted = endpoints.trustedOrigins ?? [runtimeConfig.appHost, apis.DREM];
  return OWN_PAGE.test(frame.url) || (origin !== '' && trusted.map(originOf).includes(origin));
}

/** May use the host object at all: any frame whose page comes from one of the service's hosts. */
export function isServicePage({ frame: { url } }: Pick<MessageEvent, 'frame'>): boolean {
  isServiceSite ??= serviceSites([runtimeConfig.appHost, apis.DREM, ...CORE_DOMAIN]);
  return (
    OWN_PAGE.test(url) || isServiceSite(url) || (URL.canParse(url) && ruleHosts().has(new URL(url).host))
  );
}

let isServiceSite: ((address: string) => boolean) | undefined;
let parsed = { text: '', hosts: new Set<string>() };

function ruleHosts(): Set<string> {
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

export function logRefusal(channel: string, { frame }: Pick<MessageEvent, 'frame'>): void {
  const sender = frame.isMainFrame ? originOf(frame.url) : `frame ${originOf(frame.url)}`;
  IpcLog.error(`${channel}: 不受信任的发送者，已忽略`, sender);
}
