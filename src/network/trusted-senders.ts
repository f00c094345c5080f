/**
 * Views may show any page of the web, and each has a host object. What acts on the student's machine is therefore done
 * only for the main frame of pages that belong to the service or to the client itself.
 */
import { IpcLog } from '../base/log/logger';
import { apis, endpoints, runtimeConfig } from '../config';
import type { MessageEvent } from '../shell/types';
import { isOwnPage, isServicePage as isServiceAddress, ruleHosts } from './service-pages';

/** Pages without an address of their own have no origin either ("null"), and one such is not like another. */
const originOf = (address: string) =>
  URL.canParse(address) ? new URL(address).origin.replace(/^null$/, '') : '';

/** May start programs and use the isolated host object. */
export function isTrusted({ frame }: Pick<MessageEvent, 'frame'>): boolean {
  if (!frame.isMainFrame) return false;
  if (isOwnPage(frame.url)) return true;
  const origin = originOf(frame.url);
  const trusted = endpoints.trustedOrigins ?? [runtimeConfig.appHost, apis.DREM];
  const { protocol } = new URL(runtimeConfig.appHost);
  const moved = [...ruleHosts()].map(host => `${protocol}//${host}`);
  return origin !== '' && [...trusted, ...moved].map(originOf).includes(origin);
}

/** May use the host object at all: any frame whose page comes from one of the service's hosts. */
export const isServicePage = ({ frame }: Pick<MessageEvent, 'frame'>): boolean => isServiceAddress(frame.url);

export function logRefusal(channel: string, { frame }: Pick<MessageEvent, 'frame'>): void {
  const sender = frame.isMainFrame ? originOf(frame.url) : `frame ${originOf(frame.url)}`;
  IpcLog.error(`${channel}: 不受信任的发送者，已忽略`, sender);
}
