/**
 * Views may show any page of the web, and each has a host object. What acts on the student's machine is therefore done
 * only for the main frame of pages that belong to the service or to the client itself.
 */
import { IpcLog } from '../base/log/logger';
import type { MessageEvent, Page } from '../shell/types';
import type { Files } from '../vocabulary/contracts/channel';
import { isCoursewaresOwn, isLessonFile } from './lesson-files';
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

/** Courseware may use its own files only. Where a request names no file, the client chooses one. */
export function mayUse(sender: Sender, { reads, changes }: Files, args: readonly unknown[]): boolean {
  if (isTrusted(sender)) return true;
  const read = reads?.(...args) ?? [];
  const changed = changes?.(...args) ?? [];
  return (
    read.every(file => !file || isLessonFile(file)) && changed.every(file => !file || isCoursewaresOwn(file))
  );
}

type Shown = Pick<Page, 'url'>;
const mainFrameOf = ({ url }: Shown): Sender => ({ frame: { url, isMainFrame: true } });

export const isTrustedPage = (page: Shown): boolean => isTrusted(mainFrameOf(page));

/** May do something to another page. Who reached one that may do more than himself would get that through it. */
export const mayReach = (sender: Sender, page: Shown): boolean =>
  [isTrusted, mayFile].every(may => may(sender) || !may(mainFrameOf(page)));

/** May use the host object at all: any frame with a page of the service's, the client's, or that the client has fetched. */
export const isServicePage = ({ frame }: Sender): boolean => isPageOfService(frame.url);

export function logRefusal(channel: string, { frame }: Sender): void {
  const sender = frame.isMainFrame ? originOf(frame.url) : `frame ${originOf(frame.url)}`;
  IpcLog.error(`${channel}: 不受信任的发送者，已忽略`, sender);
}
