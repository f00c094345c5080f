/**
 * Views may show any page of the web, and each has a host object. What acts on the student's machine is therefore done
 * only for the main frame of pages that belong to the service or to the client itself.
 */
import { IpcLog } from '../base/log/logger';
import type { MessageEvent } from '../shell/types';
import {
  isClientPage,
  isOwnPage,
  isServicePage as isPageOfService,
  originOf,
  trustedOrigins,
} from './service-pages';

type Sender = Pick<MessageEvent, 'frame'>;

/** May start programs and use the isolated host object. */
export const isTrusted = ({ frame }: Sender): boolean =>
  frame.isMainFrame && (isClientPage(frame.url) || trustedOrigins().includes(originOf(frame.url)));

/** May read and write files. Courseware saves what the student has drawn, and has come from the service. */
export const mayFile = (sender: Sender): boolean =>
  isTrusted(sender) || (sender.frame.isMainFrame && isOwnPage(sender.frame.url));

/** May use the host object at all: any frame with a page of the service's, the client's, or that the client has fetched. */
export const isServicePage = ({ frame }: Sender): boolean => isPageOfService(frame.url);

export function logRefusal(channel: string, { frame }: Sender): void {
  const sender = frame.isMainFrame ? originOf(frame.url) : `frame ${originOf(frame.url)}`;
  IpcLog.error(`${channel}: 不受信任的发送者，已忽略`, sender);
}
