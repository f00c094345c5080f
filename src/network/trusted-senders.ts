/**
 * Views may show any page of the web, and each has a host object. What acts on the student's machine is therefore done
 * only for the main frame of pages that belong to the service or to the client itself.
 */
import { IpcLog } from '../base/log/logger';
import type { MessageEvent, Page } from '../shell/types';
import { isLessonFile } from './lesson-files';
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

/** May read and write files. Courseware saves what the student has drawn. */
export const mayFile = (sender: Sender): boolean =>
  isTrusted(sender) || (sender.frame.isMainFrame && isOwnPage(sender.frame.url));

/** Courseware has files of its own; nothing stands for a file that the page leaves to the client. */
export const mayUse = (sender: Sender, files: readonly unknown[]): boolean =>
  isTrusted(sender) || files.every(file => !file || isLessonFile(file));

/** May do something to another page. Who reached one that may do more than himself would get that through it. */
export function mayReach(sender: Sender, { url }: Pick<Page, 'url'>): boolean {
  const other = { frame: { url, isMainFrame: true } };
  return [isTrusted, mayFile].every(may => may(sender) || !may(other as Sender));
}

/** May use the host object at all: any frame with a page of the service's, the client's, or that the client has fetched. */
export const isServicePage = ({ frame }: Sender): boolean => isPageOfService(frame.url);

export function logRefusal(channel: string, { frame }: Sender): void {
  const sender = frame.isMainFrame ? originOf(frame.url) : `frame ${originOf(frame.url)}`;
  IpcLog.error(`${channel}: 不受信任的发送者，已忽略`, sender);
}
