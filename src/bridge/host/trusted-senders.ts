/**
 * Views may show any page of the web, and each has a host object. What acts on the student's machine is therefore done
 * only for the main frame of pages that belong to the service or to the client itself.
 */
import { IpcLog } from '../../base/logger';
import { apis, endpoints, runtimeConfig } from '../../config';
import { ruleStore } from '../../network/rules/double-cloud-core';
import { type CloudRuleSet, rulesIn } from '../../network/rules/rule-sets';
import type { MessageEvent } from '../../shell/types';

/** The client's pages, local files, and the engine's page for a load that failed. */
const OWN_PAGE = /^(vedozeroz|file|chrome-error):/i;

const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : '');

/** May start programs and use the isolated host object. */
export function isTrusted({ frame }: Pick<MessageEvent, 'frame'>): boolean {
  const trusted = endpoints.trustedOrigins ?? [runtimeConfig.appHost, apis.DREM];
  return frame.isMainFrame && (OWN_PAGE.test(frame.url) || isOneOf(trusted, frame.url));
}

/** May use files, stored data and the session: any frame whose page comes from one of the service's hosts. */
export function isServicePage(event: Pick<MessageEvent, 'frame'>): boolean {
  const { url } = event.frame;
  return (
    isTrusted(event) ||
    OWN_PAGE.test(url) ||
    isOneOf([runtimeConfig.appHost, apis.DREM, ...endpoints.core], url) ||
    (URL.canParse(url) && ruleHosts().has(new URL(url).host))
  );
}

const isOneOf = (origins: readonly string[], url: string) =>
  originOf(url) !== '' && origins.some(origin => originOf(origin) === originOf(url));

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
